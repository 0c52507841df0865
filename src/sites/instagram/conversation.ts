// What the messages with a person tell us: who has written, whether a first message still makes sense, and
// whether anything is new since the last look.

import { createHash } from 'node:crypto';
import type { ConversationState } from '../../outreach/outreach.ts';

export interface Bubble {
  /** The message, with each run of white space replaced by one space. */
  text: string;
  /** `outbound`: written by the logged-in account. */
  direction: 'outbound' | 'inbound' | 'unknown';
}

export interface ConversationFacts {
  state: Exclude<ConversationState, 'unknown'>;
  /** Changes only when somebody writes. */
  fingerprint: string;
  /** The other person's latest message; empty if the user has written as well. */
  latestInboundText: string;
}

const REMEMBERED = 20;
const LATEST = 5;
const LONGEST_INBOUND = 3000;

export function classifyConversationSnapshot({
  hasComposer,
  bubbles,
}: {
  hasComposer: boolean;
  bubbles: Bubble[];
}): ConversationFacts {
  const said = bubbles.filter(({ text }) => text.trim());
  const state = stateOf(hasComposer, said);
  const latest = state === 'inbound_only' ? said.slice(-LATEST).map(({ text }) => text) : [];
  return {
    state,
    fingerprint: fingerprintBubbles(said),
    latestInboundText: latest.join('\n').slice(0, LONGEST_INBOUND),
  };
}

function stateOf(hasComposer: boolean, bubbles: Bubble[]): ConversationFacts['state'] {
  if (!hasComposer) return 'dm_unavailable';
  if (bubbles.length === 0) return 'no_conversation';
  if (bubbles.some(({ direction }) => direction === 'outbound')) return 'outbound_exists';
  return bubbles.every(({ direction }) => direction === 'inbound') ? 'inbound_only' : 'direction_ambiguous';
}

function fingerprintBubbles(bubbles: Bubble[]): string {
  const lines = bubbles
    .slice(-REMEMBERED)
    .map(({ text, direction }) => `${direction}:${text.replace(/\s+/g, ' ').trim()}`);
  return createHash('sha256').update(lines.join('\n')).digest('hex');
}

// What a conversation with one person says about the two, decided from its messages alone: who has written,
// whether a first message still fits, and whether anything has changed since somebody looked.

import { createHash } from 'node:crypto';
import type { ConversationState } from '../../outreach/outreach.ts';

export interface Bubble {
  /** The message with single spaces. */
  text: string;
  /** `outbound`: written by the account that is logged in. */
  direction: 'outbound' | 'inbound' | 'unknown';
}

export interface ConversationFacts {
  state: Exclude<ConversationState, 'unknown'>;
  /** Stays the same as long as nobody writes. */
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

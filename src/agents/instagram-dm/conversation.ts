// What is known of the account's conversations, shared by all its agents.

import type { SocialRelationship } from '../../outreach/outreach.ts';
import type { instagram } from '../../sites/sites.ts';
import type { InstagramDmWork } from './settings.ts';
import { kind } from './state.ts';

const CLOSED_MS = 14 * 24 * 3_600_000;
const KEPT = 8;

/** Forgets a conversation that may have been read wrongly. */
export function forgetConversation(
  { outreach, account }: Pick<InstagramDmWork, 'outreach' | 'account'>,
  handle: string,
): void {
  outreach.social.setConversation({
    platform: kind.platform,
    identity: handle,
    accountKey: account,
    state: 'unknown',
  });
}

/** Stores a conversation as it was read; `closed`: the person takes no messages. */
export function recordConversation(
  { outreach, account }: Pick<InstagramDmWork, 'outreach' | 'account'>,
  handle: string,
  chat: instagram.InstagramChat | 'closed',
): SocialRelationship {
  const person = { platform: kind.platform, identity: handle, accountKey: account };
  const now = new Date();
  if (chat === 'closed') {
    const unavailableUntil = new Date(now.getTime() + CLOSED_MS).toISOString();
    return outreach.social.setConversation({ ...person, state: 'dm_unavailable', unavailableUntil });
  }
  const { state, url, fingerprint, latestInboundText, bubbles } = chat;
  return outreach.social.setConversation({
    ...person,
    state,
    conversationUrl: url,
    fingerprint,
    latestInboundText,
    lastInboundAt: state === 'inbound_only' ? now.toISOString() : null,
    lastOutboundAt: state === 'outbound_exists' ? now.toISOString() : null,
    metadata: { bubbles: bubbles.slice(-KEPT) },
  });
}

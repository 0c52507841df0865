// Decides about people who take no messages from strangers. The agent can get in contact with only a few of
// them a day (see `relationships.ts`); the others come later.

import type { x } from '../../sites/sites.ts';
import type { XDmWork } from './settings.ts';

/**
 * True if a person is known to accept no messages, and the agent cannot get in contact with them today.
 * Checked early, so that they do not take the place of others.
 */
export function hasToWait(work: XDmWork, handle: string): boolean {
  const { outreach, config } = work;
  const known = outreach.cacheGet<x.XProfile>(profileKey(handle), config.researchCacheDays);
  return known?.dmOpen === false && !mayGetToKnow(work, handle);
}

export const profileKey = (handle: string) => `profile:${handle}`;

/**
 * True if the agent may start getting in contact with this person, or has already started. The account may do
 * so with only a few people at a time.
 */
export function mayGetToKnow({ persona, outreach, agentId }: XDmWork, handle: string): boolean {
  const store = outreach.xRelationships();
  const account = persona.twitterHandle ?? '';
  const known = store.get(account, handle);
  return known ? known.agent_id === agentId && known.state !== 'stopped' : store.mayStart(account);
}

export function beginGettingToKnow(
  { agentId, persona, config, outreach }: XDmWork,
  handle: string,
  messageId: number,
): void {
  const store = outreach.xRelationships();
  const account = persona.twitterHandle ?? '';
  const begun = store.start({
    account,
    handle,
    agentId,
    messageId,
    engage: config.engageBeforeMessaging,
    follow: config.followQualifiedProspects,
  });
  if (!begun) throw new Error('Relationship allowance reached. Existing relationships continue first.');
  store.update(account, handle, { message_id: messageId });
  outreach.setFollowWait(messageId);
}

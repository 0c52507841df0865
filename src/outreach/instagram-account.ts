// Knows for which Instagram account a draft was written. Users switch accounts, and a message must be sent
// from the one that has contact with the person.

import { type Agent, instagramHandle } from '../shared/shared.ts';
import type { MessageRow } from './messages.ts';

/** A draft without an account matches none. */
export function instagramDraftAccountMatches(
  agent: Pick<Agent, 'platform' | 'instagramHandle'> | null | undefined,
  message: Pick<MessageRow, 'account_key'>,
): boolean {
  if (agent?.platform !== 'instagram-dm') return true;
  const account = instagramHandle(agent.instagramHandle);
  return account !== '' && account === instagramHandle(message.account_key);
}

// Which Instagram account a draft was written for: users switch accounts, and a message must come from the
// one that knows the person.

import { type Agent, instagramHandle } from '../shared/shared.ts';
import type { MessageRow } from './messages.ts';

/** Drafts that name no account match none. */
export function instagramDraftAccountMatches(
  agent: Pick<Agent, 'platform' | 'instagramHandle'> | null | undefined,
  message: Pick<MessageRow, 'account_key'>,
): boolean {
  if (agent?.platform !== 'instagram-dm') return true;
  const account = instagramHandle(agent.instagramHandle);
  return account !== '' && account === instagramHandle(message.account_key);
}

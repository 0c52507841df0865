// For which Instagram account a draft was written: people switch accounts, and the one that writes must be the
// one that knows the person.

import { type Agent, normHandle } from '../shared/shared.ts';
import type { MessageRow } from './messages.ts';

/** Empty for what is no handle. */
function normalizeInstagramAccount(value: unknown): string {
  const account = normHandle(value);
  return /^[a-z0-9._]{1,30}$/.test(account) ? account : '';
}

/** Drafts that name no account match none. */
export function instagramDraftAccountMatches(
  agent: Pick<Agent, 'platform' | 'instagramHandle'> | null | undefined,
  message: Pick<MessageRow, 'account_key'>,
): boolean {
  if (agent?.platform !== 'instagram-dm') return true;
  const account = normalizeInstagramAccount(agent.instagramHandle);
  return account !== '' && account === normalizeInstagramAccount(message.account_key);
}

// The agent works for one account only, since what it learns about people only applies to that account.

import { assertLanguage, instagram } from '../../sites/sites.ts';
import { askUser, say } from '../common/common.ts';
import type { InstagramDmWork } from './settings.ts';

/** Whether that account is logged in, if the page shows one. Unless it is, the user is told why. */
export async function whoseAccount(
  work: Pick<InstagramDmWork, 'page' | 'platform' | 'account' | 'emit'>,
): Promise<'own' | 'other' | 'unknown'> {
  const { page, account } = work;
  if (!account) {
    say(work, "Add your Instagram handle in this agent's settings: it works for one account alone.", 'warn');
    return 'other';
  }
  await assertLanguage(page, work.platform, 'instagram');
  const { ok, actual } = await instagram.verifyLoggedInHandle(page, account);
  if (ok) return 'own';
  if (actual) {
    say(work, `Instagram account mismatch: signed in as @${actual}, expected @${account}.`, 'warn');
    return 'other';
  }
  const reason = `Instagram could not verify the signed-in account. Open Instagram and confirm @${account} is active.`;
  askUser(work, reason, 'site');
  return 'unknown';
}

// The agent works for one account only, since what it learns about people only applies to that account.

import { assertLanguage, instagram } from '../../sites/sites.ts';
import { askUser, reportBlocked } from '../common/common.ts';
import type { InstagramDmWork } from './settings.ts';

/** Whether that account is certainly logged in. Unless it is, the user is told why. */
export async function isOwnAccount(
  work: Pick<InstagramDmWork, 'page' | 'platform' | 'account' | 'emit'>,
): Promise<boolean> {
  const { page, account } = work;
  if (!account) {
    const reason = "Add your Instagram handle in this agent's settings: it works for one account alone.";
    reportBlocked(work, reason, 'warn');
    return false;
  }
  await assertLanguage(page, work.platform, 'instagram');
  const { ok, actual } = await instagram.verifyLoggedInHandle(page, account);
  if (!ok) {
    const reason = actual
      ? `Instagram account mismatch: signed in as @${actual}, expected @${account}.`
      : `Instagram could not verify the signed-in account. Open Instagram and confirm @${account} is active.`;
    askUser(work, reason, 'site');
  }
  return ok;
}

// Agents work through the user's own account, and the user may have to log in first.

import { isLoginAddress, type LoginPlatform } from '../../browser/browser.ts';
import type { PageWork } from '../../engine/engine.ts';
import { isUsualPage, platformLogins, reddit } from '../../sites/sites.ts';
import { rest, say } from './work.ts';

const LOOK_MS = 5_000;
const MAX_LOOKS = 36;

/** True if the site has redirected the page to its login. */
export function asksForLogin({ page }: Pick<PageWork, 'page'>, platform: LoginPlatform): boolean {
  return isLoginAddress(page.url(), platformLogins[platform].loggedOutPaths);
}

/** Whether the user is logged in. If the site shows its login page, the user gets three minutes to log in. */
export async function waitForLogin(work: PageWork, platform: LoginPlatform): Promise<boolean> {
  const { config, emit } = work;
  const { name } = platformLogins[platform];
  const isStranger = () => asksForLogin(work, platform);
  if (!isStranger()) return true;
  emit('status', 'needs-login');
  say(work, `Not logged in to ${name}. Please log in in the browser window.`, 'warn');
  for (let look = 0; look < MAX_LOOKS; look++) {
    await rest(work, LOOK_MS);
    if (config.shouldStop?.()) return false;
    if (!isStranger()) {
      emit('status', 'running');
      return true;
    }
  }
  say(work, 'Login timeout — skipping cycle.', 'error');
  return false;
}

/** Whether Reddit wants something from the user before it shows anything else. */
export async function isRedditWaiting(work: PageWork): Promise<boolean> {
  const { page } = work;
  // The page of a closed community leads nowhere either, but shows who is logged in, maybe a moment later.
  const isUsual = () => isUsualPage(page, 'reddit').catch(() => true);
  const isWaiting = !(await isUsual()) && (await reddit.wantsUser(page)) && !(await isUsual());
  if (isWaiting) say(work, 'Reddit shows a page that agents do not know. This run ends here.', 'warn');
  return isWaiting;
}

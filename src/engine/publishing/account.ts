// Checks under which account an agent writes, since the browser may be logged in to another one than in the
// agent's settings, and whether the agent can read the site.

import type { LoginPlatform, SiteAccount } from '../../browser/browser.ts';
import { assertLanguage, loggedInAs, type Moment, platformLogins, SendError } from '../../sites/sites.ts';
import type { PageWork } from '../contract/work.ts';

/**
 * The logged-in account, or the one in the settings if the site does not show it. Throws a message for the
 * user when they differ, or when the site is in a language that this kind of agent cannot read.
 */
export async function confirmAccount(
  { page, platform: kind }: Pick<PageWork, 'page' | 'platform'>,
  platform: LoginPlatform,
  own = '',
  moment?: Moment,
): Promise<string> {
  const { name: site, isAccount = hasName } = platformLogins[platform];
  const account = await loggedInAs(page, platform, moment);
  await assertLanguage(page, kind, platform);
  if (!account) return own;
  if (own.trim() && !isAccount(account, own)) {
    throw new SendError(
      `${site} is logged in as "${account.name}", but this agent writes as "${own}". Log in to that account, or change the name in the agent's settings.`,
      'other-account',
    );
  }
  return account.name;
}

const hasName = ({ name }: SiteAccount, own: string) => !plainName(own) || plainName(own) === plainName(name);

/** Normalises names, since people write "@ada", "u/ada" or the address of their profile. */
function plainName(written: string): string {
  const path = written
    .trim()
    .replace(/[?#].*$/, '')
    .replace(/\/+$/, '');
  return (path.split('/').at(-1) ?? '').replace(/^@/, '').toLowerCase();
}

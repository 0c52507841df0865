// Checks under which account an agent writes, since the browser may be logged in to another one than in the
// agent's settings, and whether the agent can read the site.

import type { LoginPlatform } from '../../browser/browser.ts';
import { type Agent, accountOf, isSameName, type SiteAccount } from '../../shared/shared.ts';
import { assertLanguage, loggedInAs, type Moment, platformLogins, SendError } from '../../sites/sites.ts';
import type { PageWork } from '../contract/work.ts';

type Writer = Pick<PageWork, 'page' | 'platform' | 'emit' | 'confirmedAccount'> &
  Partial<Pick<PageWork, 'book'>>;

/**
 * The logged-in account, or the one in the settings if the site does not show it. Throws a message for the
 * user when they differ, or when the site is in a language that this kind of agent cannot read.
 */
export async function confirmAccount(
  { page, platform: kind, emit, confirmedAccount, book }: Writer,
  platform: LoginPlatform,
  own = '',
  moment?: Moment,
): Promise<string> {
  const { name: site, isAccount } = platformLogins[platform];
  const account = await loggedInAs(page, platform, moment);
  await assertLanguage(page, kind, platform);
  if (!account) return own;
  // Only then, name and id are certainly those of the same account.
  if (moment?.mayLeave && moment.isOld) book?.recordName(platform, account);
  if (!own.trim()) return account.name;
  const differs = `${site} is logged in as "${account.name}", but this agent writes as "${own}".`;
  if (!isAccount) {
    if (hasName(account, own)) return account.name;
    throw new SendError(
      `${differs} Log in to that account, or change the name in the agent's settings.`,
      'other-account',
    );
  }
  // Several accounts can have the same name, so what the user has confirmed counts more.
  if (confirmedAccount ? isSame(account, confirmedAccount) : isAccount(account, own)) return account.name;
  const reason = `${differs} Switch to that account, or confirm that this is the right one.`;
  emit('held-back', { reason, wayOut: { writeAs: account } });
  throw new SendError(reason, 'other-account');
}

/** The account that the user has confirmed, unless they have changed the agent's account since. */
export function confirmedAccountOf(agent: Parameters<typeof accountOf>[0] & Pick<Agent, 'confirmedAccount'>) {
  const { confirmedAccount } = agent;
  return confirmedAccount?.own === accountOf(agent) ? confirmedAccount : undefined;
}

/** Not every page shows the id. */
const isSame = (one: SiteAccount, other: SiteAccount) =>
  one.id && other.id ? one.id === other.id : isSameName(one.name, other.name);

const hasName = ({ name }: SiteAccount, own: string) => !plainName(own) || plainName(own) === plainName(name);

/** Normalises names, since people write "@ada", "u/ada" or the address of their profile. */
function plainName(written: string): string {
  const path = written
    .trim()
    .replace(/[?#].*$/, '')
    .replace(/\/+$/, '');
  return (path.split('/').at(-1) ?? '').replace(/^@/, '').toLowerCase();
}

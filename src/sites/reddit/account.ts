// Finds out which account is logged in, and whether others will see its comments. Reddit hides the comments
// of new accounts and of those without karma, and does not tell the author.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type AccountEligibility, DAY, type EmitAgentEvent, type SiteAccount } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { homeUrl, userName, userOf } from './addresses.ts';
import { LOAD_MS, navigate, readData } from './navigation.ts';

const STANDING_MS = 8000;

/** The minimum age and karma of an account. */
export const ACCOUNT_BARS = { minAccountAgeDays: 14, minCommentKarma: 50 };

export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const name = await readPage(page, readOwnName);
  return name ? { name } : undefined;
}

/** Finds the account through the address of the user's own profile, since not every page shows the name. */
export async function findAccount(page: Page): Promise<SiteAccount | undefined> {
  await navigate(page, `${homeUrl}user/me/`, { timeout: LOAD_MS });
  // The redirect to the user's profile may come only after the page has loaded.
  await waitFor(async () => userOf(page.url()) !== 'me', { ms: STANDING_MS });
  const name = userOf(page.url());
  return name && name !== 'me' ? { name } : undefined;
}

function readOwnName(dom: Dom): string {
  const told = dom.find('rs-current-user[display-name]')?.getAttribute('display-name');
  if (told) return told;
  // Many parts of the page contain names, but the user's own menu contains only theirs.
  const menus = 'header, [id*="user-drawer"], [id*="user-menu"]';
  for (const link of dom.findAll('a[href*="/user/"]') as HTMLAnchorElement[]) {
    const name = /^\/user\/([^/]+)\/?$/.exec(link.pathname)?.[1];
    const isOwn = name && name !== 'me' && dom.enclosing(menus, link) && !dom.enclosing('main', link);
    if (isOwn) return decodeURIComponent(name);
  }
  return '';
}

/**
 * Checks the user's profile. Values that cannot be read do not stop the agent. A minimum of 0 in `bars` means
 * the default. The reason for a refusal or a failed check is logged. Never throws.
 */
export async function checkAccountEligibility(
  page: Page,
  ownUsername: string,
  emit?: EmitAgentEvent,
  bars: Partial<typeof ACCOUNT_BARS> = {},
): Promise<AccountEligibility> {
  const minAge = bars.minAccountAgeDays || ACCOUNT_BARS.minAccountAgeDays;
  const minKarma = bars.minCommentKarma || ACCOUNT_BARS.minCommentKarma;
  const name = userName(ownUsername);
  const warn = (msg: string) => emit?.('log', { level: 'warn', msg });
  if (!name) return { eligible: true, reason: 'no-username' };
  try {
    await navigate(page, `${homeUrl}user/${encodeURIComponent(name)}/`, { timeout: LOAD_MS });
    await pause(3000);
    // While a page is loading and does not show the age yet, a new account would look like an old one.
    const look = async () => {
      const standing = readStanding(await readPage(page, (dom) => dom.allText()));
      return Object.values(standing).some((known) => known !== undefined) && standing;
    };
    const shown = (await waitFor(look, { ms: STANDING_MS })) ?? {};
    const isWhole = shown.ageDays !== undefined && shown.commentKarma !== undefined;
    const told = isWhole ? {} : standingIn(await readData(page, `/user/${encodeURIComponent(name)}/about`));
    const { ageDays = told.ageDays, commentKarma = told.commentKarma } = shown;
    if (ageDays !== undefined && ageDays < minAge) {
      warn(
        `Account is only ${ageDays} days old (needs ${minAge}+ — Reddit may shadowban newer accounts). Skipping cycle.`,
      );
      return { eligible: false, reason: 'account-too-young', ageDays };
    }
    if (commentKarma !== undefined && commentKarma < minKarma) {
      warn(`Comment karma is ${commentKarma} (under ${minKarma}). Skipping cycle to avoid shadowban.`);
      return { eligible: false, reason: 'low-karma', commentKarma };
    }
    return { eligible: true, ageDays, commentKarma };
  } catch (error) {
    warn(`Account eligibility check failed (continuing): ${(error as Error).message}`);
    return { eligible: true, reason: 'check-failed' };
  }
}

type Standing = Pick<AccountEligibility, 'ageDays' | 'commentKarma'>;

/** Reads the site's own data about an account, since pages in other languages name these numbers differently. */
function standingIn(data: unknown): Standing {
  const { created_utc: born, comment_karma: karma } =
    (data as { data?: Record<string, unknown> } | undefined)?.data ?? {};
  return {
    ageDays: typeof born === 'number' ? Math.floor((Date.now() - born * 1000) / DAY) : undefined,
    commentKarma: typeof karma === 'number' ? karma : undefined,
  };
}

/** The day when the account was created, as the page writes it. */
export const cakeDayIn = (profile: string): string | undefined =>
  /Cake day.{0,80}?\b([A-Z][a-z]+ \d{1,2}, \d{4})\b/.exec(profile)?.[1];

/**
 * Numbers come after their labels or before them. In the second case, the number after the label may belong
 * to a date.
 */
export function readStanding(profile: string): Standing {
  const karma =
    /comment karma[^a-z\d-]{0,60}(-?\d[\d,]*)/i.exec(profile) ??
    /(-?\d[\d,]*)\s+comment karma/i.exec(profile);
  const born = Date.parse(cakeDayIn(profile) ?? '');
  return {
    ageDays: Number.isNaN(born) ? undefined : Math.floor((Date.now() - born) / DAY),
    commentKarma: karma ? Number.parseInt(karma[1].replaceAll(',', ''), 10) : undefined,
  };
}

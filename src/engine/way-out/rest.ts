// An account leaves its site alone for a while when the site wants less of it, or when its last texts were
// not seen to arrive: the site may hide them, and more would make it worse.

import { loginPlatform, RateLimitError } from '../../browser/browser.ts';
import type { AccountBook } from '../../outreach/outreach.ts';
import { type Ms, quietly } from '../../shared/shared.ts';
import { platformLogins, SendError } from '../../sites/sites.ts';
import type { Work } from '../contract/work.ts';
import type { Way } from './gate.ts';

/** The code of errors for texts that wait because their account rests. */
export const ACCOUNT_RESTS = 'account-rests';

export interface Writer {
  platform: Work['platform'];
  /** The account that the agent's settings name. */
  ownAccount: string;
  /** The account as the site shows it, where that is known; empty stands for any account of the site. */
  shownAccount?: string;
}

export interface RestNow {
  until: Ms;
  /** Why the account rests, for the user. */
  sentence: string;
}

/** The rest that the site asked for, if it holds back a text sent in this way. */
export function siteRestFor(
  book: Pick<AccountBook, 'restOf'>,
  way: Way,
  { platform, ownAccount, shownAccount = '' }: Writer,
): RestNow | undefined {
  const site = loginPlatform(platform);
  const reasons = way === 'planned' ? (['limit', 'calm'] as const) : (['limit'] as const);
  const rest = site && book.restOf(site, ownAccount || shownAccount, reasons);
  if (!rest) return undefined;
  const { name } = platformLogins[site];
  return {
    until: rest.until,
    sentence: `${name} wants less of this account, so it rests until ${momentOf(rest.until)}.`,
  };
}

/** The site's rest, or else the one after lost texts, which holds back only what goes out by itself. */
export function restFor(book: Pick<AccountBook, 'restOf'>, way: Way, writer: Writer): RestNow | undefined {
  const { platform, ownAccount, shownAccount = ownAccount } = writer;
  const site = way === 'run' || way === 'planned' ? loginPlatform(platform) : undefined;
  const unseen = site && book.restOf(site, shownAccount, ['unseen']);
  const sentence = (until: Ms) =>
    `The last two texts of this account were not seen to arrive, so it rests until ${momentOf(until)}. Check on the site whether they are there.`;
  return (
    siteRestFor(book, way, writer) ?? (unseen && { until: unseen.until, sentence: sentence(unseen.until) })
  );
}

/** Throws while a rest holds back a text sent in this way. */
export function askForRest(...question: Parameters<typeof restFor>): void {
  const rest = restFor(...question);
  if (rest) throw new SendError(rest.sentence, ACCOUNT_RESTS);
}

/** What a site says against one agent holds for its whole account. */
export function heedSite(
  { book, platform, ownAccount: account }: Pick<Work, 'book' | 'platform' | 'ownAccount'>,
  error: unknown,
): void {
  const site = loginPlatform(platform);
  const isLimit =
    error instanceof RateLimitError || (error instanceof SendError && error.code === 'rate-limited');
  if (site && isLimit) quietly('the rest of an account', () => book.heedLimit({ site, account }));
}

export const timeOf = (at: Ms) => new Date(at).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });

/** The time of day, with the day unless it is today. */
function momentOf(at: Ms): string {
  const isToday = new Date(at).toDateString() === new Date().toDateString();
  const day = new Date(at).toLocaleDateString([], { weekday: 'long' });
  return isToday ? timeOf(at) : `${day}, ${timeOf(at)}`;
}

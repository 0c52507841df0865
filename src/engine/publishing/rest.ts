// Pauses of accounts. An account stays away from its site for a while if the site has limited it, or if its
// last texts did not appear: the site may be hiding them, and further ones would make that worse.

import { loginPlatform, RateLimitError } from '../../browser/browser.ts';
import type { AccountBook } from '../../outreach/outreach.ts';
import { type Ms, siteAddress, tryOrLog } from '../../shared/shared.ts';
import { platformLogins, SendError } from '../../sites/sites.ts';
import type { Work } from '../contract/work.ts';
import type { SendTrigger } from './gate.ts';

/** Error code for texts that wait because their account rests. */
export const ACCOUNT_RESTS = 'account-rests';

export interface Writer {
  platform: Work['platform'];
  /** The account in the agent's settings. */
  ownAccount: string;
  /** The account that the site shows, if known. Empty means any account of the site. */
  shownAccount?: string;
}

export interface RestNow {
  until: Ms;
  /** Why the account rests, for the user. */
  sentence: string;
}

/** The rest that the site has asked for, if it applies to a text that is sent in this way. */
export function siteRestFor(
  book: Pick<AccountBook, 'restOf'>,
  trigger: SendTrigger,
  { platform, ownAccount, shownAccount = '' }: Writer,
): RestNow | undefined {
  const site = loginPlatform(platform);
  const reasons = trigger === 'planned' ? (['limit', 'calm'] as const) : (['limit'] as const);
  const rest = site && book.restOf(site, ownAccount || shownAccount, reasons);
  if (!rest) return undefined;
  const { name } = platformLogins[site];
  return {
    until: rest.until,
    sentence: `${name} wants less of this account, so it rests until ${dayAndTime(rest.until)}.`,
  };
}

/**
 * The rest that the site has asked for, or else the one after texts that did not appear. The latter only
 * holds back automatic texts.
 */
export function restFor(
  book: Pick<AccountBook, 'restOf'>,
  trigger: SendTrigger,
  writer: Writer,
): RestNow | undefined {
  const { platform, ownAccount, shownAccount = ownAccount } = writer;
  const site = trigger === 'run' || trigger === 'planned' ? loginPlatform(platform) : undefined;
  const unseen = site && book.restOf(site, shownAccount, ['unseen']);
  const sentence = (until: Ms) =>
    `The last two texts of this account were not seen to arrive, so it rests until ${dayAndTime(until)}. Check on the site whether they are there.`;
  return (
    siteRestFor(book, trigger, writer) ??
    (unseen && { until: unseen.until, sentence: sentence(unseen.until) })
  );
}

/** Where the user finds the account's last texts, if it rests because they were not seen to arrive. */
export function placeOfUnseen(work: Pick<Work, 'book' | 'platform' | 'ownAccount'>): string | undefined {
  const site = loginPlatform(work.platform);
  return site && work.book.restOf(site, work.ownAccount, ['unseen']) ? siteAddress(work.platform) : undefined;
}

/** Throws if a rest holds back a text that is sent in this way. */
export function assertNoRest(...question: Parameters<typeof restFor>): void {
  const rest = restFor(...question);
  if (rest) throw new SendError(rest.sentence, ACCOUNT_RESTS);
}

/** Whether the error means that the site limits or challenges the account. */
export const isSiteLimit = (error: unknown): boolean =>
  error instanceof RateLimitError || (error instanceof SendError && error.code === 'rate-limited');

/** Whether the site has something against the account. Then no page is loaded to find out more. */
export const isObjection = (error: unknown): boolean =>
  isSiteLimit(error) ||
  (error as Error | undefined)?.name === 'RestrictionError' ||
  (error as SendError | undefined)?.code === ACCOUNT_RESTS;

/** If the site limits one agent, this applies to the whole account. */
export function recordIfSiteLimit(
  { book, platform, ownAccount: account }: Pick<Work, 'book' | 'platform' | 'ownAccount'>,
  error: unknown,
): void {
  const site = loginPlatform(platform);
  if (site && isSiteLimit(error))
    tryOrLog('the rest of an account', () => book.recordSiteLimit({ site, account }));
}

export const clockTime = (at: Ms) =>
  new Date(at).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });

/** The time of day, with the day unless it is today. */
function dayAndTime(at: Ms): string {
  const isToday = new Date(at).toDateString() === new Date().toDateString();
  const day = new Date(at).toLocaleDateString([], { weekday: 'long' });
  return isToday ? clockTime(at) : `${day}, ${clockTime(at)}`;
}

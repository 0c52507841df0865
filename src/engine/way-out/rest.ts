// An account rests once its last texts were not seen to arrive: the site may hide them, and more would make it worse.

import type { AccountBook } from '../../outreach/outreach.ts';
import type { Ms } from '../../shared/shared.ts';
import { SendError } from '../../sites/sites.ts';

/** Nothing leaves the account for a while, as when its last texts were not seen to arrive. */
export const ACCOUNT_RESTS = 'account-rests';

/** Throws while nothing may go out by itself. */
export function askForRest(book: Pick<AccountBook, 'restsUntil'>, site: string, account: string): void {
  const until = book.restsUntil(site, account);
  if (until > 0) throw new SendError(restsUntil(until), ACCOUNT_RESTS);
}

export const timeOf = (at: Ms) => new Date(at).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });

const restsUntil = (until: Ms) =>
  `The last two texts of this account were not seen to arrive, so it rests until ${timeOf(until)}. Look there whether they stand.`;

// Sites limit an account, not an agent. So when one agent reaches a limit, it is recorded for the account,
// and all agents of the account rest.

import { siteRestFor, type Work } from '../../engine/engine.ts';
import { type RestingSite, SITE_RESTS } from '../../outreach/outreach.ts';
import { MINUTE, type Ms } from '../../shared/shared.ts';

type Resting = Pick<Work, 'book' | 'ownAccount'>;

/** Until when the account's agents stay away from the site; 0 when the site asks for no rest. */
export const siteRestsUntil = ({ book, ownAccount }: Resting, site: RestingSite): Ms =>
  book.restOf(site, ownAccount, ['limit'])?.until ?? 0;

/**
 * Why no page of the site is loaded now, as a line for the user; undefined when the site asks for no rest.
 */
export const whySiteRests = (work: Resting & Pick<Work, 'platform'>): string | undefined =>
  siteRestFor(work.book, 'run', work)?.sentence;

/** Call this when the site has limited the account. Returns the end of the rest. */
export const recordSiteLimit = ({ book, ownAccount: account }: Resting, site: RestingSite): Ms =>
  book.recordSiteLimit({ site, account });

/** The length of a site's rest, for lines to the user. */
export const restMinutes = (site: RestingSite): number => SITE_RESTS[site] / MINUTE;

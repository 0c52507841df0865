// A page of X that keeps to what the account may still load. All its agents share one day's pages, and one rest after
// the site has asked for it; nobody after this has to think of either.

import type { GoToOptions, Page, WaitForOptions } from 'puppeteer-core';
import { ACCOUNT_RESTS } from '../../engine/engine.ts';
import type { AccountBook, PageBudget } from '../../outreach/outreach.ts';
import { SendError } from '../../sites/sites.ts';
import { pageWith } from './page-with.ts';

export interface MeteredPage extends Page {
  /** Takes a page for something that loads one without an address of its own. Throws when there is none. */
  relationshipCharge(): void;
}

export interface Meter {
  book: Pick<AccountBook, 'heedLimit' | 'restOf'>;
  account: string;
  /** What the run may load; absent for work that rests with the account, and costs nothing. */
  budget?: PageBudget;
  /** Asked each time. */
  isAllowed?(): boolean;
}

/** Loads nothing that the account must not load, and throws a `SendError` instead. */
export function meteredPage(
  page: Page,
  { book, account, budget, isAllowed = () => true }: Meter,
): MeteredPage {
  function charge(): void {
    if (!isAllowed()) throw new SendError('Relationship paused or stopped', 'relationship_stopped');
    if (book.restOf('twitter', account, ['limit'])) {
      throw new SendError('X account is backing off after rate-limit signs', ACCOUNT_RESTS);
    }
    const ceiling = budget?.take();
    if (!ceiling) return;
    const spent =
      ceiling.limit === 'run' ? 'Research budget for this run reached' : 'Daily DM research budget reached';
    throw new SendError(spent, 'relationship_budget');
  }

  const load = async <Response extends { status(): number } | null>(go: () => Promise<Response>) => {
    charge();
    const response = await go();
    if (response?.status() === 429) book.heedLimit({ site: 'twitter', account });
    return response;
  };
  return pageWith(page, {
    relationshipCharge: charge,
    goto: (url: string, options?: GoToOptions) => load(() => page.goto(url, options)),
    reload: (options?: WaitForOptions) => load(() => page.reload(options)),
  });
}

// A page of X that loads only as much as the account may. All agents of the account share the daily number of
// pages, and the rest that the site asks for. Code that uses the page does not have to check either.

import type { GoToOptions, Page, WaitForOptions } from 'puppeteer-core';
import { ACCOUNT_RESTS } from '../../engine/engine.ts';
import type { AccountBook, PageBudget } from '../../outreach/outreach.ts';
import { SendError } from '../../sites/sites.ts';
import { pageWith } from './page-with.ts';

export interface MeteredPage extends Page {
  /** Counts a page that is loaded without `goto`, such as by a click. Throws when none is left. */
  relationshipCharge(): void;
}

export interface Meter {
  book: Pick<AccountBook, 'recordSiteLimit' | 'restOf'>;
  account: string;
  /**
   * The number of pages that the run may load. Absent if pages are not counted; then only the account's rest
   * is respected.
   */
  budget?: PageBudget;
  /** Asked before each page. */
  isAllowed?(): boolean;
}

/** Throws a `SendError` instead of loading a page that the account must not load. */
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
    if (response?.status() === 429) book.recordSiteLimit({ site: 'twitter', account });
    return response;
  };
  return pageWith(page, {
    relationshipCharge: charge,
    goto: (url: string, options?: GoToOptions) => load(() => page.goto(url, options)),
    reload: (options?: WaitForOptions) => load(() => page.reload(options)),
  });
}

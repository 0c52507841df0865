// Counts the pages that a run loads. LinkedIn watches how much an account reads, so each page is taken from
// the account's allowance before it is loaded.

import type { GoToOptions } from 'puppeteer-core';
import { ceilingText, type PageCeiling } from '../../outreach/outreach.ts';
import { pageWith } from '../common/common.ts';
import type { OutreachWork } from './settings.ts';

/** Thrown when no more pages may be loaded for now. People found so far wait in the pool. */
export class PageBudgetError extends Error {
  /** True if the account is paused because the site objected earlier. */
  readonly isPause: boolean;

  constructor(message: string, { isPause = false } = {}) {
    super(message);
    this.name = 'PageBudgetError';
    this.isPause = isPause;
  }
}

/** The same work, with a page that takes every page load from the allowance. */
export function onBudget(work: OutreachWork): OutreachWork {
  const { page, config, outreach } = work;
  const budget = outreach.pageBudget({ site: 'linkedin', agent: config, run: config.maxPagesPerCycle });
  return {
    ...work,
    page: pageWith(page, {
      goto: async (url: string, options?: GoToOptions) => {
        const ceiling = budget.take();
        if (ceiling) throw errorFor(ceiling);
        return page.goto(url, options);
      },
    }),
  };
}

function errorFor(ceiling: PageCeiling): PageBudgetError {
  const { limit, max, reason = '' } = ceiling;
  switch (limit) {
    case 'pause':
      return new PageBudgetError(reason, { isPause: true });
    case 'run':
      return new PageBudgetError(`LinkedIn per-cycle page limit reached (${max})`);
    default:
      return new PageBudgetError(ceilingText(ceiling));
  }
}

// The pages that a run may load. The account has few, and all its agents share them.

import type { PageBudget } from '../../outreach/outreach.ts';
import { type MeteredPage, meteredPage } from '../common/common.ts';
import type { XDmWork } from './settings.ts';

/** The account's pages for this run. Each one also counts for the agent's own day. */
export function openBudget(work: XDmWork, run = work.config.maxPagesPerCycle): PageBudget {
  const { agentId, config, outreach, persona } = work;
  const day = config.maxPagesPerDay;
  const today = outreach.getDaily(agentId).pages_visited;
  const budget = outreach.pageBudget({
    site: 'x',
    account: persona.twitterHandle ?? '',
    day,
    run: Math.max(0, Math.min(run, day - today)),
  });
  return {
    ...budget,
    take(count = 1, reserve) {
      const ceiling = budget.take(count, reserve);
      if (!ceiling) outreach.bumpDaily(agentId, { pages: count });
      return ceiling;
    },
  };
}

/** The same work, with a page that respects the budget. */
export function counted(work: XDmWork, budget: PageBudget): XDmWork & { page: MeteredPage } {
  const { page, outreach, persona, config } = work;
  const account = persona.twitterHandle ?? '';
  const isAllowed = () => config.shouldStop?.() !== true;
  return {
    ...work,
    page: meteredPage(page, { book: outreach.accountBook, account, budget, isAllowed }),
  };
}

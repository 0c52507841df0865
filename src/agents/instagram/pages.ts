// Counts the pages that a run, a search or a publication loads. All agents of an account share its limits.
// Each agent may spend only a part on finding new people, so that enough is left for those it knows.

import { agentPageShare, type PageCeiling } from '../../outreach/outreach.ts';
import { instagramHandle } from '../../shared/shared.ts';
import type { InstagramWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

/** Pages kept back for a found post and its comment. */
export const RESERVE = 2;

export interface Pages {
  /** Whether `count` pages can be loaded while `reserve` more remain for later steps. */
  has(count: number, reserve: number): boolean;
  /** Takes one page before it is loaded. */
  take(reserve?: number): boolean;
  /** While true, pages count as spent on finding new people. */
  isCurating: boolean;
  curationLeft(): number;
  used(): number;
  /** Pages left to this agent today, whatever this run or hour allows. */
  left(): number;
  /** A sentence when this agent has used up its share of the account's pages today; else empty. */
  shareSpent(): string;
  /** Why these pages cannot be loaded; empty when they can. */
  blockedReason(count: number, reserve: number): string;
  /** Why no page could be loaded at all; empty when one was. */
  noPageReason(): string;
}

export function openPages({
  config,
  stateFile,
  agentId,
  pageBudget,
}: Pick<InstagramWork, 'config' | 'stateFile' | 'agentId' | 'pageBudget'>): Pages {
  const { maxPagesPerCycle: run, maxPagesPerDay: day, instagramPeerAgents: peers } = config;
  const account = instagramHandle(config.instagramHandle);
  const hour = config.maxPagesPerHour;
  const budget = pageBudget({ site: 'instagram', account, agentId, run, hour, day, peers });
  const share = agentPageShare(day, peers);
  const maxCurated = { run: Math.floor((run * 2) / 3), day: Math.ceil(share / 2) };
  let curated = 0;

  const curationLeft = () => {
    const { curationNavigations } = loadState(stateFile).pageStats;
    return Math.max(0, Math.min(maxCurated.run - curated, maxCurated.day - curationNavigations));
  };
  const pages: Pages = {
    isCurating: false,
    has: (count, reserve) =>
      (!pages.isCurating || curationLeft() >= count) && budget.look(count, reserve) === null,
    take(reserve = 0) {
      const { isCurating } = pages;
      if ((isCurating && curationLeft() < 1) || budget.take(1, reserve)) return false;
      if (isCurating) curated++;
      changeState(stateFile, ({ pageStats }) => {
        pageStats.navigations++;
        if (isCurating) pageStats.curationNavigations++;
      });
      return true;
    },
    curationLeft,
    used: budget.used,
    left: () => Math.max(0, Math.min(share, day) - loadState(stateFile).pageStats.navigations),
    shareSpent() {
      const { navigations } = loadState(stateFile).pageStats;
      if (navigations < share) return '';
      return peers > 0
        ? `This agent's daily share of @${account} is spent (${navigations}/${share} pages; the rest is held for your other Instagram agent(s)).`
        : `Daily navigation limit reached (${navigations}/${share}).`;
    },
    blockedReason(count, reserve) {
      const ceiling = budget.look(count, reserve);
      return ceiling ? explain(ceiling, count + reserve, { account, peers }) : '';
    },
    noPageReason: () => (budget.used() === 0 ? pages.blockedReason(1, RESERVE) : ''),
  };
  return pages;
}

export function explain(
  { limit, used, max }: Pick<PageCeiling, 'limit' | 'used' | 'max'>,
  needed: number,
  { account, peers }: { account: string; peers: number },
): string {
  const isSpent = used >= max;
  const some = `only ${max - used} page(s) left in`;
  const need = `at least ${needed} needed to inspect a profile and retain pages for its post and comment`;
  switch (limit) {
    case 'run':
      return `cycle page budget has fewer than ${needed} pages left`;
    case 'share':
      if (!isSpent) return `${some} this agent's daily share; ${need}`;
      return peers > 0
        ? `this agent's daily share of the account is spent (${used}/${max} pages; the rest is reserved for your other Instagram agent(s))`
        : `daily page budget spent (${used}/${max})`;
    case 'day':
      return isSpent
        ? `@${account}'s account-wide page budget is spent (${used}/${max}) across every Instagram agent`
        : `${some} @${account}'s shared account budget; ${need}`;
    default:
      return `shared rolling-hour page budget: ${used}/${max} used; wait for earlier visits to leave the last 60 minutes`;
  }
}

// New businesses and people for a campaign, from two of its sources a run, so that all have their turn.

import { messageOf } from '../../shared/shared.ts';
import { recordSiteLimit, reportBlocked, restMinutes, say } from '../common/common.ts';
import { isOpen, isPostponed } from '../prospecting/prospecting.ts';
import type { DiscoveryContext, ProspectCandidate } from './candidate.ts';
import { type CampaignWork, LIMITS, researchContext } from './settings.ts';
import { type DiscoveryAdapter, runAdapter } from './sources/sources.ts';
import { campaignCursors, changeState, loadState } from './state.ts';

const SOURCES_A_RUN = 2;
export const OFFLINE = 'There is no internet connection. The search goes on when it is back.';

/** Undefined without a network. Then the same sources have their turn next time. */
export async function discover(
  work: CampaignWork,
  sources: DiscoveryAdapter[],
): Promise<ProspectCandidate[] | undefined> {
  const { config, emails, agentId, stateFile, campaign } = work;
  const state = loadState(stateFile);
  const cursors = { ...campaignCursors(state, campaign.id) };
  const pagesToday = emails.getDaily(agentId).pages_visited;
  const budget = {
    pagesLeft: Math.min(
      config.maxPagesPerCycle || LIMITS.maxPagesPerCycle,
      (config.maxPagesPerDay || LIMITS.maxPagesPerDay) - pagesToday,
    ),
  };
  const context: DiscoveryContext = {
    ...researchContext(work, () => {}), // a source that does not answer only costs its turn
    state: { ...state, perSourceOffsets: cursors },
    budget,
    bumpPages() {
      budget.pagesLeft--;
      emails.bumpDaily(agentId, { pages: 1 });
    },
    accept: acceptOnce(work),
  };

  const found: ProspectCandidate[] = [];
  const start = state.sourceOffset % sources.length;
  let tried = 0;
  for (const source of [...sources.slice(start), ...sources.slice(0, start)]) {
    if (tried >= SOURCES_A_RUN || found.length >= 2 * LIMITS.candidateCap || config.shouldStop?.()) break;
    if (source.needsPage && budget.pagesLeft <= 0) continue;
    try {
      const page = source.needsPage ? await work.openPage() : null;
      tried++;
      found.push(...(await runAdapter(source, page, context)));
    } catch (error) {
      if ((error as Error | undefined)?.name === 'RateLimitError') {
        recordSiteLimit(work, 'google');
        reportBlocked(
          work,
          `${source.label} showed rate-limit/captcha signs — backing off ${restMinutes('google')} min.`,
          'warn',
        );
        break;
      }
      // The failure may concern this source alone, such as a missing browser. The others still run.
      say(work, `⚠️ ${source.label} discovery failed: ${messageOf(error)}`);
    }
  }
  if (found.length === 0 && !config.shouldStop?.() && !(await work.hasNetwork())) {
    reportBlocked(work, OFFLINE, 'warn');
    return undefined;
  }
  changeState(stateFile, (now) => {
    now.campaignCursors[campaign.id] = cursors;
    now.sourceOffset = (start + Math.max(tried, 1)) % sources.length;
  });
  return found;
}

/** Accepts each business once, under whatever key, and none that the agent has judged already. */
function acceptOnce(work: CampaignWork): DiscoveryContext['accept'] {
  const seen = new Set<string>();
  return ({ identityKeys }) => {
    const isKnown = (key: string) => seen.has(key) || !isOpen(work, key) || isPostponed(work, key);
    if (identityKeys.some(isKnown)) return false;
    for (const key of identityKeys) seen.add(key);
    return true;
  };
}

// Continues with a thread that the user has chosen: from one run to the next, and after the application was
// closed.

import type { AgentTools, TimedJob, UnfinishedTask } from '../../engine/engine.ts';
import { type Agent, accountOf, MINUTE, type Ms } from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import { isOfAnother, STANDING_HOLDS_MS, siteRestsUntil } from '../common/common.ts';
import { directMessages } from '../prospecting/prospecting.ts';
import { activeBatch, peopleLeft } from './batch.ts';
import { pageWindow } from './pages.ts';
import { isOverForToday, tomorrow } from './resting.ts';
import { type RedditDmServices, settings } from './settings.ts';
import { kind, loadState, type State } from './state.ts';

/** How long to wait after a run. Usually the run itself has planned the next one by then. */
const USUAL_REST = 15 * MINUTE;

type Services = Pick<RedditDmServices, 'store' | 'outreach'>;

/**
 * Returns undefined when no thread is active or the store no longer has the agent. Otherwise it
 * gathers what holds the thread back; a time left undefined means that nothing holds it on that
 * side.
 */
export function unfinishedThread(
  { store, outreach }: Services,
  agentId: string,
  stateFile: string,
): UnfinishedTask | undefined {
  const state = loadState(stateFile);
  const batch = activeBatch(state);
  const agent = findAgent(store, agentId);
  if (!batch || !agent) return undefined;
  const { persona, config } = settings(store, agent);
  const { isSpent, freeAt } = pageWindow(outreach, config.accountAgents, config.maxPagesPerCycle);
  const work = { people: directMessages(outreach, kind.platform, agentId), persona };
  // A batch still in research with nobody left to look at waits for the next midnight, just as
  // after the day's last allowed limit.
  const isForTomorrow = batch.status === 'researching' && peopleLeft(work, batch).people.length === 0;
  return {
    done: batch.researched,
    wanted: batch.requested,
    pagesFreeAt: isSpent && freeAt ? Date.parse(freeAt) : undefined,
    rateLimitedUntil: latest(
      siteRestsUntil({ book: outreach.accountBook, ownAccount: accountOf(agent) }, 'reddit'),
      accountReadyAt(state, persona.redditUsername),
      isForTomorrow || isOverForToday(state) ? tomorrow() : undefined,
    ),
  };
}

/**
 * Only a refusal of this very account counts: without a stored check, or with one of another
 * account, the result is undefined. The time may already be past, so the caller has to compare it
 * with now.
 */
function accountReadyAt({ accountCheck: known }: State, account = ''): Ms | undefined {
  const isRefused = known?.result.eligible === false && !isOfAnother(known, account);
  return isRefused ? Date.parse(known.at) + STANDING_HOLDS_MS : undefined;
}

/**
 * For example, latest(undefined, 500, 300) gives 500. The leading 0 covers the case without any
 * time, where Math.max() alone would give -Infinity; that 0 then becomes undefined.
 */
const latest = (...times: (Ms | undefined)[]) =>
  Math.max(0, ...times.filter((time) => time !== undefined)) || undefined;

/**
 * `lastAtWork` tells when the agent's last run began or ended; undefined when there was none since the start.
 */
export function resumeThreads(
  tools: AgentTools,
  services: Services,
  lastAtWork: (agentId: string) => Ms | undefined,
): TimedJob {
  const { store } = services;
  // With a tick every 20 minutes, a run that ended at 12:04 has rested by 12:19 and can go on at
  // 12:20, while one that ended at 12:06 waits until 12:40. Without a run since the start the sum
  // lies far in the past, so the rest holds nobody back.
  const mayWork = ({ id, platform, schedulerOn, onboardingComplete, rateLimitedUntil }: Agent) =>
    platform === 'reddit-dm' &&
    schedulerOn &&
    onboardingComplete &&
    Math.max(rateLimitedUntil ?? 0, (lastAtWork(id) ?? 0) + USUAL_REST) < Date.now();
  return {
    name: 'reddit-dm',
    at: '*/20 * * * *',
    firstAfter: 2 * MINUTE,
    run() {
      if (tools.isPaused()) return;
      for (const { id, platform } of store.loadAgents().filter(mayWork)) {
        const task = unfinishedThread(services, id, store.getStateFile(id, platform));
        // An undefined time counts as 0 here, so only a hold that still lies in the future skips
        // the agent.
        if (!task || Math.max(task.pagesFreeAt ?? 0, task.rateLimitedUntil ?? 0) > Date.now()) continue;
        void tools.enqueueAgentRun(id, { triggerType: 'continuation' });
      }
    },
  };
}

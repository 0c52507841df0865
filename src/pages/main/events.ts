// Updates the page's data about agents when events arrive. Parts that need other details subscribe
// themselves.

import { platformChannel, platformLabel, todayKey } from '../../shared/shared.ts';
import { showSimpleToast, timeOfDay } from '../kit/kit.ts';
import { appendLog } from './log.ts';
import { agentChanged, patchAgent, readAgent, readAgents, setAgents, state } from './state.ts';

/** Several changes at once through the management API lead to a single update. */
const REFRESH_AFTER = 200;
/**
 * How late the change of day may be noticed. A timer for midnight would not run while the computer sleeps.
 */
const NEW_DAY_WITHIN = 10_000;

export function startEvents(): void {
  tarvo.onInit(({ agents, user }) => {
    state.currentUser = user ?? null;
    setAgents(agents);
  });
  onRuns();
  onLimits();

  tarvo.onRedditPostRemoved(async ({ agentId, subreddit }) => {
    await readAgent(agentId);
    showSimpleToast(
      `Reddit removed the post in r/${subreddit || 'unknown'}. Nurture stopped, and Tarvo saved the outcome for learning.`,
      7000,
    );
  });
  tarvo.onRedditPostNurtureUpdated(({ agentId }) => readAgent(agentId));

  let refreshing: ReturnType<typeof setTimeout> | undefined;
  tarvo.onMcpMutated(() => {
    clearTimeout(refreshing);
    refreshing = setTimeout(readAgents, REFRESH_AFTER);
  });

  let day = todayKey();
  setInterval(() => {
    if (day === todayKey()) return;
    day = todayKey();
    readAgents(); // today's counts start from zero
  }, NEW_DAY_WITHIN);
}

function onRuns(): void {
  tarvo.onAgentStatus(
    ({ agentId, running, stopping, queued, waitingForUser, schedulerOn, nextRunAt = null, ...told }) => {
      const { runs, agentStatuses } = state;
      const isLive = () => ['running', 'stopping'].includes(runs.get(agentId) ?? '');
      if (running) {
        runs.set(agentId, 'running');
        agentStatuses.delete(agentId);
      }
      if (stopping) runs.set(agentId, 'stopping');
      // The agent's next run may already be waiting.
      const hasEnded = running === false && !stopping && isLive();
      if (hasEnded) runs.delete(agentId);
      if (queued) runs.set(agentId, waitingForUser ? 'held' : 'queued');
      if (queued === false && !isLive()) runs.delete(agentId);

      if (hasEnded) {
        const { idleReason, breakReason, wayOut, lookAt } = told;
        patchAgent(agentId, { idleReason, breakReason, wayOut, lookAt });
      } else if (schedulerOn === undefined) agentChanged(agentId);
      else patchAgent(agentId, { schedulerOn, nextRunAt });
    },
  );
  tarvo.onUserBrowserSession(({ active }) => {
    if (active) return;
    // The user has returned the browser. Waiting runs now only wait for other runs.
    for (const [agentId, run] of state.runs) {
      if (run !== 'held') continue;
      state.runs.set(agentId, 'queued');
      agentChanged(agentId);
    }
  });
  tarvo.onStatus(({ agentId, status }) => {
    const { agentStatuses } = state;
    // The run needed a login, and the user still has to log in, so the status stays.
    if (status === 'idle' && agentStatuses.get(agentId) === 'needs-login') return;
    agentStatuses.set(agentId, status);
    agentChanged(agentId);
    if (status !== 'idle') shareLogin(agentId, status === 'running');
  });
  tarvo.onAction(async (action) => {
    if (!action.agentId) return;
    if (action.type === 'research') {
      appendLog('info', `Researching: "${action.query}"`, action.agentId);
      return;
    }
    patchAgent(action.agentId, { state: await tarvo.getAgentState(action.agentId) });
  });
}

/** All agents on a site share one login. */
function shareLogin(agentId: string, loggedIn: boolean): void {
  const channel = platformChannel(state.agentsMap.get(agentId)?.platform);
  for (const { id, platform, loggedIn: known = true } of [...state.agentsMap.values()]) {
    if (platformChannel(platform) === channel && known !== loggedIn) patchAgent(id, { loggedIn });
  }
}

function onLimits(): void {
  tarvo.onRateLimited(({ agentId, until, newFreqHrs, restoresToFreqHrs }) => {
    patchAgent(agentId, { rateLimitedUntil: until });
    const back = restoresToFreqHrs ? `, back to every ${restoresToFreqHrs}h when the pause lifts` : '';
    const slower = newFreqHrs ? ` Frequency temporarily reduced to every ${newFreqHrs}h${back}.` : '';
    appendLog('warn', `Rate limited — paused 24h, retries at ${timeOfDay(until)}.${slower}`, agentId);
  });
  tarvo.onRateLimitCleared(({ agentId, restoredFreqHrs }) => {
    patchAgent(agentId, { rateLimitedUntil: null, postFreqHrs: restoredFreqHrs });
    appendLog('info', `Rate-limit pause lifted — frequency restored to every ${restoredFreqHrs}h.`, agentId);
  });
  tarvo.onAgentHealthPaused(({ agentId, reason, platform }) => {
    patchAgent(agentId, { schedulerOn: false, healthReason: reason, healthPausedAt: Date.now() });
    appendLog('error', reason, agentId);
    showSimpleToast(`${platformLabel(platform)} paused — we're not finding any posts. Check the agent card.`);
  });
}

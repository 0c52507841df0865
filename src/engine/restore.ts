// Takes the agents' automation up again: after the start, after signing in, and when the user ends a pause.
// Returns a function that runs the agents whose time passed meanwhile.

import { CALM } from '../outreach/outreach.ts';
import { type Agent, MATRIX_PLATFORMS, runMode } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Automations } from './automations/automations.ts';
import type { RateLimits } from './rate-limit.ts';

export function restoreSchedulers(
  host: Host,
  automations: Pick<Automations, 'startAll'>,
  rateLimits: Pick<RateLimits, 'clearRateLimit' | 'adoptRest'>,
): () => void {
  try {
    rearmReviewAgents(host);
  } catch (error) {
    console.error('[migrate]', error);
  }
  const isOn = (agent: Agent) => {
    const { id, rateLimitedUntil, schedulerOn } = agent;
    const left = (rateLimitedUntil ?? 0) - Date.now();
    // A rest that lasts longer was begun before the clock was set back.
    if (rateLimitedUntil && left > 0 && left <= CALM) {
      rateLimits.adoptRest(agent, rateLimitedUntil);
      return schedulerOn;
    }
    // The rest ended while the application was closed.
    return rateLimitedUntil ? rateLimits.clearRateLimit(id)?.schedulerOn : schedulerOn;
  };
  const on = host.store.loadAgents().filter(isOn);
  return automations.startAll(
    on.map(({ id }) => id),
    { clearHealth: false, runLate: true },
  );
}

/** Once: an earlier version forgot to store that agents in review mode were on. */
function rearmReviewAgents({ store, sendLog, trackEvent }: Host): void {
  if (store.getFlag('reviewSchedulerMigrated')) return;
  const agents = store.loadAgents();
  const stranded = agents.filter(
    (agent) =>
      !agent.isDraft &&
      !agent.schedulerOn &&
      runMode(agent) === 'review' &&
      MATRIX_PLATFORMS.has(agent.platform) &&
      (agent.automationSchedule || agent.nextRunAt),
  );
  if (stranded.length > 0) {
    for (const agent of stranded) agent.schedulerOn = true;
    store.saveAgents(agents);
    const count = `${stranded.length} review agent${stranded.length > 1 ? 's' : ''}`;
    sendLog({ level: 'info', msg: `Restored schedules for ${count} that lost them in an earlier version.` });
    trackEvent('review_scheduler_migrated', { count: stranded.length });
  }
  store.setFlag('reviewSchedulerMigrated', true);
}

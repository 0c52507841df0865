// Starts the agents' schedules again: at the application's start, after signing in, and when the user ends a
// pause. The returned function runs the agents that missed their time.

import { AUTO_SENDING_PAUSE_MS } from '../outreach/outreach.ts';
import { type Agent, PUBLIC_PLATFORMS, runMode } from '../shared/shared.ts';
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
    // If the remaining rest is longer than possible, the clock was set back, and the rest is over.
    if (rateLimitedUntil && left > 0 && left <= AUTO_SENDING_PAUSE_MS) {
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

/** Runs once: an earlier version did not store that agents in review mode were switched on. */
function rearmReviewAgents({ store, sendLog, trackEvent }: Host): void {
  if (store.getFlag('reviewSchedulerMigrated')) return;
  const agents = store.loadAgents();
  const stranded = agents.filter(
    (agent) =>
      !agent.isDraft &&
      !agent.schedulerOn &&
      runMode(agent) === 'review' &&
      PUBLIC_PLATFORMS.has(agent.platform) &&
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

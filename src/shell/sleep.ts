// What happens to agents after the computer has slept. If an agent missed a run, the user is asked what to
// do.

import type { AgentBrowser } from '../browser/browser.ts';
import type { Host } from '../store/store.ts';
import type { Automation } from './automation.ts';

export async function afterSleep(
  host: Host,
  automation: Automation,
  browser: Pick<AgentBrowser, 'legacy' | 'forgetConnection' | 'recycleView'>,
): Promise<void> {
  automation.releaseRuns();
  const now = Date.now();
  // An agent that rests because of a rate limit has missed nothing.
  const pastDue = host.store
    .loadAgents()
    .filter(
      ({ schedulerOn, nextRunAt, rateLimitedUntil }) =>
        schedulerOn && nextRunAt && nextRunAt <= now && (rateLimitedUntil ?? 0) <= now,
    );
  // An agent with a recurring schedule never runs late, since its next time must be within its hours. The
  // others get their next time before the first `await`, or the scheduler would start them in the meantime.
  const late = pastDue.filter((agent) => !agent.automationSchedule);
  automation.missedBySleep(late.map(({ id }) => id));
  try {
    await browser.forgetConnection();
    if (!browser.legacy) await browser.recycleView('resume');
  } catch (error) {
    host.sendLog({ level: 'warn', msg: `Browser: no new page after sleep: ${(error as Error).message}` });
  }
  host.emit('system-resume', {
    pastDue: pastDue.map(({ id, personaName, platform }) => ({ id, personaName, platform })),
  });
}

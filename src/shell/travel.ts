// When the user travels to another time zone, their agents keep their working hours, in the new local time.

import type { TimedJob } from '../engine/engine.ts';
import { type AppWindow, followTimeZone } from '../platform/platform.ts';
import type { Agent } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Automation } from './automation.ts';

export function followTheUser(
  host: Host,
  automation: Pick<Automation, 'live' | 'startAgentScheduler'>,
  window: () => Pick<AppWindow, 'page'> | undefined,
  hasTravelled = followTimeZone,
): TimedJob {
  // Unlike Node, the page notices a new time zone on every system.
  const zoneOfPage = () =>
    window()
      ?.page.evaluate(() => Intl.DateTimeFormat().resolvedOptions().timeZone)
      .catch(() => undefined);
  return {
    name: 'time zone',
    at: '* * * * *',
    async run() {
      if (!hasTravelled(await zoneOfPage())) return;
      for (const agent of host.store.loadAgents()) {
        if (hasHours(agent) && automation.live(agent.id).schedulerOn)
          automation.startAgentScheduler(agent.id, { anew: true, clearHealth: false });
      }
      host.broadcastCalendarUpdate({ agentsChanged: true });
    },
  };
}

/** Whether an agent has working hours. The others run at a constant interval, at any time. */
const hasHours = ({ automationSchedule, postFreqHrs, dailyRunTime }: Agent) =>
  automationSchedule || (Number(postFreqHrs) === 24 && dailyRunTime);

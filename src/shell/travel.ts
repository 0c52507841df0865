// When the user travels to another time zone, their agents keep their working hours, in the new local time.

import type { TimedJob } from '../engine/engine.ts';
import { followTimeZone } from '../platform/platform.ts';
import type { Agent } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Automation } from './automation.ts';

export function followTheUser(
  host: Host,
  automation: Pick<Automation, 'live' | 'startAgentScheduler'>,
  hasTravelled = followTimeZone,
): TimedJob {
  return {
    name: 'time zone',
    at: '* * * * *',
    run() {
      if (!hasTravelled()) return;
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

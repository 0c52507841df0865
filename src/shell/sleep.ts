// What happens to running and waiting agents when the computer sleeps and wakes.

import type { Host } from '../store/store.ts';
import type { Automation } from './automation.ts';

export interface SleepOptions {
  automation: Automation;
  /** The connection to the browser does not survive a sleep. */
  forgetConnection(): void;
  /** Gives the agents a fresh page. */
  recycleView(): Promise<void>;
}

export function onSuspend({ automation, forgetConnection }: SleepOptions): void {
  automation.releaseRuns();
  forgetConnection();
}

export async function onResume(host: Host, { automation, recycleView }: SleepOptions): Promise<void> {
  automation.releaseRuns();
  await recycleView().catch((error: Error) =>
    host.sendLog({ level: 'warn', msg: `Browser: no new page after waking up: ${error.message}` }),
  );
  const pastDue = host.store
    .loadAgents()
    .filter(({ schedulerOn, nextRunAt }) => schedulerOn && nextRunAt && nextRunAt <= Date.now());
  host.emit('system-resume', {
    pastDue: pastDue.map(({ id, personaName, platform }) => ({ id, personaName, platform })),
  });
  // A recurring rule never runs late: its next time is inside its own hours.
  automation.runLate(pastDue.filter((agent) => !agent.automationSchedule));
}

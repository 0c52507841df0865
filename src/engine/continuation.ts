// Continues a large task of the user over several runs, with pauses in between.

import { MINUTE } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Alarms } from './alarm.ts';
import type { UnfinishedTask } from './contract/module.ts';

const SHORTEST_MS = MINUTE;
const LONGEST_MS = 6 * 60 * MINUTE;

/** Three to five minutes, or longer while the agent may not load pages. */
function restMs({ pagesFreeAt, rateLimitedUntil }: UnfinishedTask, now = Date.now()): number {
  let rest = 3 * MINUTE + Math.floor(Math.random() * 2 * MINUTE);
  if (pagesFreeAt && pagesFreeAt - now > rest) rest = pagesFreeAt - now + 30_000;
  if (rateLimitedUntil && rateLimitedUntil > now) {
    rest = Math.max(rest, rateLimitedUntil - now + MINUTE);
  }
  return Math.min(Math.max(rest, SHORTEST_MS), LONGEST_MS);
}

export function continueLater(
  host: Host,
  alarms: Alarms,
  agentId: string,
  task: UnfinishedTask,
  run: () => unknown,
): void {
  const rest = restMs(task);
  const minutes = Math.round(rest / MINUTE);
  const msg = `Batch continues in ~${minutes} min (${task.done}/${task.wanted} drafted).`;
  host.sendLog({ level: 'info', msg, agentId });
  alarms.set(agentId, Date.now() + rest, run);
}

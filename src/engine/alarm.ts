// Alarms for a time that may be far away. A plain timer stops while the computer sleeps and cannot wait for
// more than 24 days, so this one checks the clock every minute.

import type { Ms } from '../shared/shared.ts';

const LOOK_MS = 60_000;

export type Alarms = ReturnType<typeof createAlarms>;

/** Each agent has at most one alarm. A new one replaces it. */
export function createAlarms() {
  const timers = new Map<string, NodeJS.Timeout>();

  function cancel(agentId: string): void {
    clearTimeout(timers.get(agentId));
    timers.delete(agentId);
  }

  function set(agentId: string, at: Ms, ring: () => void): void {
    cancel(agentId);
    const left = at - Date.now();
    const look = () => {
      if (Date.now() < at) return set(agentId, at, ring);
      timers.delete(agentId);
      try {
        ring();
      } catch (error) {
        // If this fails, for example because the disk is full, the alarm is repeated later. Nothing else
        // would repeat it.
        console.error(`[alarm] ${agentId}: ${(error as Error).message}`);
        set(agentId, Date.now() + LOOK_MS, ring);
      }
    };
    timers.set(agentId, setTimeout(look, Math.max(0, Math.min(left, LOOK_MS))).unref());
  }

  return { set, cancel };
}

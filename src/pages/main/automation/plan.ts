// Calculates the number and times of the runs in a one-time window.

import { MINUTE, type TemporaryWindow } from '../../../shared/shared.ts';

export interface WindowPlan {
  /** Null when the window contains at least two runs. */
  reason: 'incomplete' | 'frequency-exceeds-window' | null;
  count: number;
  windowMins: number;
  /** The times of the first runs, three at most. */
  times: number[];
}

export function temporaryPlan(startsAt: number, endsAt: number, frequencyMinutes: number): WindowPlan {
  const length = endsAt - startsAt;
  // Written like this because NaN must count as incomplete too.
  if (!(length > 0 && frequencyMinutes > 0)) {
    return { reason: 'incomplete', count: 0, windowMins: 0, times: [] };
  }
  const windowMins = Math.floor(length / MINUTE);
  if (frequencyMinutes > windowMins) {
    return { reason: 'frequency-exceeds-window', count: 1, windowMins, times: [startsAt] };
  }
  const step = frequencyMinutes * MINUTE;
  const count = Math.floor(length / step) + 1;
  const times = Array.from({ length: Math.min(count, 3) }, (_, index) => startsAt + index * step);
  return { reason: null, count, windowMins, times };
}

export const PASSED = 'This time has passed, so nobody would run.';

/** For a window that starts "now", the user needed some time to fill in the form. */
const JUST_NOW_MS = 30_000;

/** Whether all runs of a window are in the past. They would be left out, so the window would do nothing. */
export function hasPassed({
  startsAt,
  endsAt,
  frequencyMinutes,
}: Pick<TemporaryWindow, 'startsAt' | 'endsAt' | 'frequencyMinutes'>): boolean {
  const { count } = temporaryPlan(startsAt, endsAt, frequencyMinutes);
  const last = startsAt + (count - 1) * frequencyMinutes * MINUTE;
  return count > 0 && last < Date.now() - JUST_NOW_MS;
}

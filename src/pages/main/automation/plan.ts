// What a one-time window comes to.

const MINUTE = 60_000;

export interface WindowPlan {
  /** Without one the window holds at least two runs. */
  reason: 'incomplete' | 'frequency-exceeds-window' | null;
  count: number;
  windowMins: number;
  /** Of the first runs, at most three. */
  times: number[];
}

export function temporaryPlan(startsAt: number, endsAt: number, frequencyMinutes: number): WindowPlan {
  const length = endsAt - startsAt;
  // Also false for what is no number.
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

// Decides how much of the daily limit a run may use. Texts that the user planned for today come first. The
// rest is spread over the runs during the hours in which people read, and later runs make up for earlier ones
// that wrote too little.

import type { Ms } from '../shared/shared.ts';

const READING_FROM = 8;
const READING_UNTIL = 20;

export interface DayPlan {
  limit: number;
  /** Texts that were published today, by the agent or the user. */
  sent: number;
  /** The user's own texts that are planned for the rest of today. */
  planned: number;
  /** The most texts that one run can write. */
  perRun: number;
  /** All times at which the agent runs today, including past ones. Not sorted. */
  runs: readonly Ms[];
  /** The user has chosen the hours of these runs, so those at night count like all others. */
  isChosen: boolean;
  /** Nothing is written between midnight and the morning if the agent also runs later. */
  sleepsAtNight: boolean;
}

/** Whether this is one of the runs at night that leave everything to the day. */
export const isAsleep = (
  { runs, sleepsAtNight }: Pick<DayPlan, 'runs' | 'sleepsAtNight'>,
  now: Ms,
): boolean => sleepsAtNight && new Date(now).getHours() < READING_FROM && runs.some(isReadingTime);

/** How many texts the run at `now` may publish. */
export function shareOfRun(plan: DayPlan, now: Ms): number {
  const { limit, sent, planned, perRun, runs, isChosen } = plan;
  const left = Math.max(0, limit - sent - planned);
  const hasBegun = (at: Ms) => at <= now;
  const later = runs.filter((at) => !hasBegun(at)).length;
  if (later === 0) return left;
  if (isAsleep(plan, now)) return 0;
  const read = isChosen ? runs : runs.filter(isReadingTime);
  const counted = read.length > 0 ? read : runs;
  const due = Math.ceil(((limit - planned) * counted.filter(hasBegun).length) / counted.length) - sent;
  // More than the later runs could publish, even if one of them finds nothing. An agent that writes few posts in
  // each run needs all of them, including those at night.
  const tooMuchForLater = left - (later - 1) * perRun;
  return Math.min(left, Math.max(0, due, tooMuchForLater));
}

function isReadingTime(at: Ms): boolean {
  const hour = new Date(at).getHours();
  return hour >= READING_FROM && hour < READING_UNTIL;
}

// How many texts a run may publish, of what the agent may publish in a day. Texts that the user planned for
// today come first; the rest is spread over the runs of the hours in which people read, and later runs make
// up for what was missed.

import type { Ms } from '../shared/shared.ts';

const READING_FROM = 8;
const READING_UNTIL = 20;

export interface DayPlan {
  limit: number;
  /** Texts that went out today, written by the agent or by the user. */
  sent: number;
  /** The user's own texts that are still to leave today. */
  planned: number;
  /** The most that one run brings out. */
  perRun: number;
  /** When the agent runs today, earlier runs included; in any order. */
  runs: readonly Ms[];
}

/** How many texts the run at `now` may publish. */
export function shareOfRun({ limit, sent, planned, perRun, runs }: DayPlan, now: Ms): number {
  const left = Math.max(0, limit - sent - planned);
  const hasBegun = (at: Ms) => at <= now;
  const later = runs.filter((at) => !hasBegun(at)).length;
  if (later === 0) return left;
  const read = runs.filter(isReadingTime);
  const counted = read.length > 0 ? read : runs;
  const due = Math.ceil(((limit - planned) * counted.filter(hasBegun).length) / counted.length) - sent;
  // An agent that writes little in a run needs all its runs, also at night; and one of them may find nothing.
  const tooMuchForLater = left - (later - 1) * perRun;
  return Math.min(left, Math.max(0, due, tooMuchForLater));
}

function isReadingTime(at: Ms): boolean {
  const hour = new Date(at).getHours();
  return hour >= READING_FROM && hour < READING_UNTIL;
}

// Calculates an agent's next run. Times of day are local times, also on the two days of the year on which the
// clocks change.

import {
  type Agent,
  type AutomationSchedule,
  type Clock,
  MINUTE,
  type Ms,
  type ScheduledRun,
  todayKey,
  validTime,
} from '../../shared/shared.ts';
import { inTemporaryWindow, type TimeSpan, temporaryGroups } from './windows.ts';

export const DAY_MINUTES = 24 * 60;
const WEEK_MINUTES = 7 * DAY_MINUTES;
const DEFAULT_HOURS = 4;

/** A window that began yesterday may still be active. */
const YESTERDAY = -1;
const LAST_DAY = 14;

/**
 * The agent's next run after `after`, considering its one-off runs; null when there is none in the near
 * future.
 */
export function nextRunOf(agent: Agent, after: Ms, runs: ScheduledRun[]): Ms | null {
  const rule = recurringRule(agent);
  if (!rule) return computeNextContinuousAt(agent, after);
  // A cancelled or shortened window still contains its past runs, but no longer blocks the rest of its time.
  const windows = temporaryGroups(runs, after).filter(({ occurrences }) => occurrences.length > 0);
  return computeNextRecurringAt(rule, after, windows);
}

/**
 * The times at which the agent runs on the day of `now`, by its current schedule. Includes past ones, and is
 * not sorted.
 */
export function runsOfDay(agent: Agent, now: Ms, runs: ScheduledRun[]): Ms[] {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  const isToday = (at: Ms) => todayKey(at) === todayKey(now);
  const times = runs.filter(({ status }) => status !== 'paused').map(({ runAt }) => runAt);
  const { schedulerOn, nextRunAt } = agent;
  if (schedulerOn && recurringRule(agent)) {
    let at = nextRunOf(agent, midnight - 1, runs);
    for (; at !== null && isToday(at); at = nextRunOf(agent, at, runs)) times.push(at);
  } else if (schedulerOn && nextRunAt) {
    const step = cadenceMinutes(agent) * MINUTE;
    const first = nextRunAt - Math.floor((nextRunAt - midnight) / step) * step;
    for (let at = first; isToday(at); at += step) times.push(at);
  }
  return times.filter(isToday);
}

/** Whether the agent rests because its site has asked for it. */
export function rests({ rateLimitedUntil }: Pick<Agent, 'rateLimitedUntil'>, now: Ms): boolean {
  return (rateLimitedUntil ?? 0) > now;
}

/** An agent without fixed hours continues right after the rest. */
export function nextAfterRest(agent: Agent, runs: ScheduledRun[]): Ms | null {
  const until = agent.rateLimitedUntil ?? 0;
  return recurringRule(agent) ? nextRunOf(agent, until - 1, runs) : until;
}

export function recurringRule({ automationSchedule: rule }: Agent): AutomationSchedule | undefined {
  return rule?.type === 'recurring' ? rule : undefined;
}

/** The next time of the rule outside all windows, since a window's own runs replace those of the rule. */
export function computeNextRecurringAt(
  rule: AutomationSchedule,
  after: Ms,
  windows: TimeSpan[] = [],
): Ms | null {
  const { frequencyMinutes: step, daysOfWeek, startTime, endTime } = rule;
  const isUsable = step >= 1 && Array.isArray(daysOfWeek) && validTime(startTime) && validTime(endTime);
  // The file may contain a rule that the application would not have saved.
  if (!rule.enabled || !isUsable) return null;
  const start = timeMinutes(startTime);
  const length = (timeMinutes(endTime) - start + DAY_MINUTES) % DAY_MINUTES;
  const date = new Date(after);
  const minute = date.getHours() * 60 + date.getMinutes();

  for (let day = YESTERDAY; day <= LAST_DAY; day++) {
    if (!daysOfWeek.includes((date.getDay() + day + 7) % 7)) continue;
    const sinceStart = minute - start - day * DAY_MINUTES;
    const nextSlot = Math.max(0, Math.floor(sinceStart / step) + 1);
    for (let offset = nextSlot * step; offset <= length; offset += step) {
      const at = atLocalTime(after, start + offset, day);
      // When an hour is repeated at the end of summer time, its runs are not.
      if (at > after && !inTemporaryWindow(at, windows)) return at;
    }
  }
  return null;
}

export function computeNextContinuousAt(agent: Agent, after: Ms): Ms {
  const minutes = cadenceMinutes(agent);
  if (minutes !== DAY_MINUTES || !validTime(agent.dailyRunTime)) return after + minutes * MINUTE;
  const time = timeMinutes(agent.dailyRunTime);
  const today = atLocalTime(after, time);
  return today > after ? today : atLocalTime(after, time, 1);
}

/** Every 4 hours if the agent has no pace of its own. */
export function cadenceHours({ postFreqHrs }: Pick<Agent, 'postFreqHrs'>): number {
  return Number(postFreqHrs) > 0 ? Number(postFreqHrs) : DEFAULT_HOURS;
}

/** From a minute to a week. */
export function cadenceMinutes(agent: Pick<Agent, 'postFreqHrs'>): number {
  return Math.min(Math.max(Math.round(cadenceHours(agent) * 60), 1), WEEK_MINUTES);
}

function timeMinutes(time: Clock): number {
  const [hours, minutes] = time.split(':').map(Number);
  return hours * 60 + minutes;
}

/**
 * `minutes` after midnight, on the day of `base` or some days later. A time that is skipped by the change to
 * summer time moves forward.
 */
function atLocalTime(base: Ms, minutes: number, dayOffset = 0): Ms {
  const date = new Date(base);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + dayOffset, 0, minutes).getTime();
}

// Describes schedules in words.

import {
  type Agent,
  type AutomationSchedule,
  type ContinuousSchedule,
  runMode,
  type TemporaryWindow,
} from '../../shared/shared.ts';
import { localFormat } from './format.ts';

/** 0 is Sunday. */
export const DAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

/** Agents store their interval in hours, which are not always whole minutes. */
export function frequencyLabel(pace: number): string {
  // Rounding comes first, so that 119.99 counts as 120 and gives "every 2 hours", while 90 stays
  // "every 90 min". NaN becomes 0.
  const minutes = Math.round(pace) || 0;
  if (minutes === 60) return 'hourly';
  return minutes > 60 && minutes % 60 === 0 ? `every ${minutes / 60} hours` : `every ${minutes} min`;
}

export function dayLabel(days: number[]): string {
  // The keys match the joined list exactly, so the order matters: [0, 6] is "Weekends", but [6, 0]
  // gives "Sat, Sun". An empty list gives an empty label.
  const known: Record<string, string> = { '1,2,3,4,5': 'Weekdays', '0,6': 'Weekends' };
  return days.length === 7 ? 'Daily' : (known[days.join()] ?? days.map((day) => DAYS[day]).join(', '));
}

/**
 * Must agree with the `Date.UTC` in `timeLabel`. With the user's own zone here, a stored 09:00
 * would be shifted by the offset from UTC.
 */
const wallClock = { hour: 'numeric', timeZone: 'UTC' } as const;
const fullHour = new Intl.DateTimeFormat(undefined, wallClock);
const hourAndMinute = new Intl.DateTimeFormat(undefined, { ...wallClock, minute: '2-digit' });
/** True for locales in which "9 AM" works as a time. Just "09" would not be understood. */
const namesHours = fullHour.resolvedOptions().hour12;

/** A time written HH:MM, as the user's locale writes it. */
export function timeLabel(clock: string): string {
  if (!clock) return '';
  const [hour, minute] = clock.split(':').map(Number);
  // In US English, "09:00" becomes "9 AM" and "17:30" becomes "5:30 PM". Locales with a 24-hour
  // clock keep the minutes even on the full hour.
  const format = minute === 0 && namesHours ? fullHour : hourAndMinute;
  return format.format(Date.UTC(2000, 0, 1, hour, minute));
}

export const momentLabel = localFormat({ hour: 'numeric', minute: '2-digit' });
const moment = {
  weekday: 'short',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
} as const;
const thisYear = localFormat(moment);
const anotherYear = localFormat({ ...moment, year: 'numeric' });

export function dateTimeLabel(at: number): string {
  // Compared on each call and in local time, so labels gain the year once a new one has begun.
  const isThisYear = new Date(at).getFullYear() === new Date().getFullYear();
  return isThisYear ? thisYear(at) : anotherYear(at);
}

export function windowSummary({
  startsAt,
  endsAt,
  frequencyMinutes,
}: Pick<TemporaryWindow, 'startsAt' | 'endsAt' | 'frequencyMinutes'>): string {
  return `${dateTimeLabel(startsAt)}–${momentLabel(endsAt)} · ${frequencyLabel(frequencyMinutes)}`;
}

/**
 * Any mode other than 'review' is described as posting live.
 */
function modeLabel(agent: Pick<Agent, 'platform' | 'approvalMode'>): string {
  return runMode(agent) === 'review' ? 'drafts for review' : 'posts live';
}

/** Without the mode, such as "Every 2 hours · Weekdays 9 AM–5:30 PM". */
export function scheduleLabel({
  automationSchedule: rule,
  postFreqHrs,
  dailyRunTime,
}: Pick<Agent, 'automationSchedule' | 'postFreqHrs' | 'dailyRunTime'>): string {
  if (rule?.type === 'recurring') {
    const { daysOfWeek, startTime, endTime, frequencyMinutes } = rule;
    const hours = `${timeLabel(startTime)}–${timeLabel(endTime)}`;
    return `${sentence(frequencyLabel(frequencyMinutes))} · ${dayLabel(daysOfWeek)} ${hours}`;
  }
  // A missing, zero or non-numeric interval counts as 4 hours, so the label is "Every 4 hours";
  // 0.5 gives "Every 30 min".
  const minutes = (Number(postFreqHrs) || 4) * 60;
  // Both conditions are needed: 24 hours without a run time reads "Every 24 hours".
  return minutes === 24 * 60 && dailyRunTime
    ? `Daily at ${timeLabel(dailyRunTime)}`
    : sentence(frequencyLabel(minutes));
}

/**
 * `frequencyLabel` returns lower case because the summaries use it in the middle of a line.
 */
const sentence = (words: string) => words.charAt(0).toUpperCase() + words.slice(1);

type Scheduled = Pick<Agent, 'platform' | 'approvalMode' | 'schedulerOn' | 'postFreqHrs'>;

/** An agent without a rule runs continuously at its own interval, or not at all. */
export function recurringSummary(
  rule: AutomationSchedule | ContinuousSchedule | null | undefined,
  agent: Scheduled,
): string {
  // A rule is described even if `schedulerOn` is false; the flag decides only when there is no
  // rule.
  if (!rule && !agent.schedulerOn) return 'Not scheduled';
  const mode = modeLabel(agent);
  if (rule?.type === 'recurring') {
    const { daysOfWeek, startTime, endTime, frequencyMinutes } = rule;
    const hours = `${timeLabel(startTime)}–${timeLabel(endTime)}`;
    return `${dayLabel(daysOfWeek)} · ${hours} · ${frequencyLabel(frequencyMinutes)} · ${mode}`;
  }
  // `??` keeps an interval of 0 from the rule, whereas `||` replaces a 0 in the agent's own hours
  // by 4.
  const minutes = rule?.frequencyMinutes ?? (Number(agent.postFreqHrs) || 4) * 60;
  return `${frequencyLabel(minutes)} · all day · ${mode}`;
}

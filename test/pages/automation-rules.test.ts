/*
 * Checks the rules behind the schedule texts without a browser: intervals and days in words, the
 * plan of a one-time window, and the state and outlook of an agent. The last group passes an agent
 * through conditionOf and hands the result to outlookOf, just as the final sentence needs both.
 * Times are computed from a fixed moment that is passed in, so no clock has to be faked.
 */
import { describe, expect, test } from 'vitest';
import {
  dateTimeLabel,
  dayLabel,
  frequencyLabel,
  timeLabel,
  windowSummary,
} from '../../src/pages/kit/schedule-labels.ts';
import { CONDITIONS, conditionOf, type LiveStatus } from '../../src/pages/main/agent-state.ts';
import { outlookOf } from '../../src/pages/main/automation/outlook.ts';
import { temporaryPlan } from '../../src/pages/main/automation/plan.ts';
import { DAY, type LiveAgent, MINUTE, type TemporaryWindow } from '../../src/shared/shared.ts';
import { agent } from './agents.ts';
import { rule, window } from './schedules.ts';

test('intervals and days are shown in words', () => {
  // The second value is 19.8 minutes, a third of an hour stored with two decimals, and is rounded
  // to 20. Only whole hours are named as hours, so 90 stays in minutes.
  expect([1, 0.33 * 60, 60, 90, 120, 1440].map(frequencyLabel)).toEqual([
    'every 1 min',
    'every 20 min',
    'hourly',
    'every 90 min',
    'every 2 hours',
    'every 24 hours',
  ]);
  expect([[0, 1, 2, 3, 4, 5, 6], [1, 2, 3, 4, 5], [0, 6], [1, 3, 5], []].map(dayLabel)).toEqual([
    'Daily',
    'Weekdays',
    'Weekends',
    'Mon, Wed, Fri',
    '',
  ]);
});

// The columns are the reason, start, end and interval in minutes, then the expected count, length
// and times. A window without length, without an interval or with an invalid end is incomplete.
// Both ends count, so 60 minutes at an interval of 60 give two runs. For 90 minutes at 20 there
// are five, at 0, 20, 40, 60 and 80, but only the first three times are listed.
test.each([
  ['incomplete', 0, 0, 20, 0, 0, []],
  ['incomplete', 0, 90, 0, 0, 0, []],
  ['incomplete', 0, NaN, 20, 0, 0, []],
  ['frequency-exceeds-window', 0, 30, 60, 1, 30, [0]],
  [null, 0, 60, 60, 2, 60, [0, 60]],
  [null, 0, 90, 20, 5, 90, [0, 20, 40]],
] as const)(
  'a window is %s from %i to %i every %i minutes',
  (reason, from, to, every, count, length, times) => {
    expect(temporaryPlan(from * MINUTE, to * MINUTE, every)).toEqual({
      reason,
      count,
      windowMins: length,
      times: times.map((time) => time * MINUTE),
    });
  },
);

describe('an agent', () => {
  const now = 10 * DAY;
  const at = (minutes: number) => now + minutes * MINUTE;
  // A window of one hour whose next run is at its start, unless the given fields say otherwise.
  const runs = (id: string, minutes: number, fields: Partial<TemporaryWindow> = {}) =>
    window(id, { startsAt: at(minutes), endsAt: at(minutes + 60), nextRunAt: at(minutes), ...fields });
  const soon = runs('soon', 55);
  // Built with the label function itself, so the cases do not depend on how a time of day is
  // written.
  const hours = `${timeLabel('09:00')}–${timeLabel('17:30')}`;
  const weekdays = `Every 2 hours · Weekdays ${hours}`;
  // A running schedule with 134 minutes to go, which reads as 2 h 14 min.
  const on = { schedulerOn: true, nextRunAt: at(134) };

  // Several cases fix which state wins. A needed login outranks a run at work but not a queued
  // one, and a health pause no longer matters once the schedule is on. Of the windows, the
  // earliest enabled one is named, and only if it comes before the regular run. Times left are cut
  // to size: 780 minutes read 13 h, 42.5 seconds read 42 s, and 3000 minutes become a date.
  const cases: [what: string, fields: Partial<LiveAgent>, live: LiveStatus, reads: string][] = [
    ['nothing set', {}, {}, 'Off: Every 4 hours once started'],
    ['at its cadence', on, {}, 'Scheduled: Every 4 hours, next run in 2 h 14 min'],
    [
      'once a day',
      { ...on, postFreqHrs: 24, dailyRunTime: '09:00' },
      {},
      `Scheduled: Daily at ${timeLabel('09:00')}, next run in 2 h 14 min`,
    ],
    ['a rule', { ...on, automationSchedule: rule() }, {}, `Scheduled: ${weekdays}, next run in 2 h 14 min`],
    [
      'a rule without a time yet',
      { schedulerOn: true, automationSchedule: rule() },
      {},
      `Scheduled: ${weekdays}, calculating next run…`,
    ],
    ['a rule stopped with its agent', { automationSchedule: rule() }, {}, `Paused: ${weekdays}`],
    [
      'a rule paused by itself',
      { ...on, automationSchedule: rule({ enabled: false }) },
      {},
      `Paused: ${weekdays}`,
    ],
    [
      'a one-time run before the next regular one',
      { ...on, nextRunAt: at(780) },
      { windows: [soon] },
      'Scheduled: Every 4 hours, one-time run in 55 min',
    ],
    [
      'a one-time run after it',
      on,
      { windows: [runs('late', 200)] },
      'Scheduled: Every 4 hours, next run in 2 h 14 min',
    ],
    [
      'one-time runs only',
      {},
      { windows: [runs('late', 200), runs('paused', 5, { enabled: false }), soon] },
      `Scheduled: ${windowSummary(soon)}, one-time run in 55 min`,
    ],
    [
      'paused one-time runs only',
      {},
      { windows: [runs('late', 200, { enabled: false })] },
      `Paused: ${windowSummary(runs('', 200))}`,
    ],
    ['a run due at once', { ...on, nextRunAt: now }, {}, 'Scheduled: Every 4 hours, next run any moment'],
    [
      'a run within a minute',
      { ...on, nextRunAt: now + 42_500 },
      {},
      'Scheduled: Every 4 hours, next run in 42 s',
    ],
    [
      'a run days away',
      { ...on, nextRunAt: at(3000) },
      {},
      `Scheduled: Every 4 hours, next run ${dateTimeLabel(at(3000))}`,
    ],

    ['at work', on, { run: 'running' }, 'Working…: Every 4 hours, next run in 2 h 14 min'],
    ['at work because the user asked', {}, { run: 'running' }, 'Working…: Runs just this once'],
    ['about to stop', on, { run: 'stopping' }, 'Stopping…: Ends with the step at hand'],
    [
      'behind another',
      on,
      { run: 'queued', status: 'needs-login' },
      'Waiting: Runs as soon as the browser is free',
    ],
    ['behind the user', {}, { run: 'held' }, "Waiting: Runs when you're done with the browser"],
    ['at rest', { ...on, rateLimitedUntil: at(780) }, {}, 'Resting: Reddit asked for a pause, 13 h left'],
    [
      'after a rest',
      { ...on, rateLimitedUntil: now },
      {},
      'Scheduled: Every 4 hours, next run in 2 h 14 min',
    ],
    ['logged out', { ...on, loggedIn: false }, {}, 'Needs you: Every 4 hours, next run in 2 h 14 min'],
    ['logged out, and off', { loggedIn: false }, {}, 'Off: Every 4 hours once started'],
    ['off, though it ran all day before', { pausedAt: 5 }, {}, 'Paused: Every 4 hours'],
    ['logged out, as its last run said', {}, { status: 'needs-login' }, 'Needs you: Every 4 hours'],
    [
      'waiting for a login',
      on,
      { run: 'running', status: 'needs-login' },
      'Needs you: Every 4 hours, next run in 2 h 14 min',
    ],
    [
      'blocked until the user acts',
      { ...on, wayOut: 'site' },
      {},
      'Needs you: Every 4 hours, next run in 2 h 14 min',
    ],
    ['finding nothing', { healthPausedAt: 5 }, {}, 'Needs you: Every 4 hours'],
    [
      'finding nothing, but started again',
      { ...on, healthPausedAt: 5 },
      {},
      'Scheduled: Every 4 hours, next run in 2 h 14 min',
    ],
  ];
  test.each(cases)('%s', (_, fields, live, reads) => {
    const maya = agent('maya', fields);
    const condition = conditionOf(maya, live, now);
    const [plan, next] = outlookOf(maya, condition, live.windows, now);
    // Without a next run the second text is empty, and the expression then adds neither the comma
    // nor the text.
    expect(`${CONDITIONS[condition].word}: ${plan}${next && `, ${next}`}`).toBe(reads);
  });
});

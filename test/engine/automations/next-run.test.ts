/*
 * Checks how the time of the next automatic run is computed, for schedules with days and hours and
 * for agents with a constant interval. Both functions take a current time and return a timestamp
 * after it; the one for recurring schedules returns null if it finds no slot. A series of runs is
 * followed by passing each result back in as the next current time. Expected times are local wall
 * times, so the test on clock changes has to set the time zone first.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { computeNextContinuousAt, computeNextRecurringAt } from '../../../src/engine/automations/next-run.ts';
import { agent, at, rule } from './setup.ts';

/**
 * Cuts the date off after the seconds, as in Fri Jan 08 2027 09:00:00, so that a failed comparison
 * shows readable times. Null passes through.
 */
const wall = (time: number | null) => time && new Date(time).toString().slice(0, 24);

/**
 * Without changes, the rule has hourly slots from 9:00 to 17:00, Monday to Friday.
 */
const WORKDAYS = {};
/**
 * Day 5 is Friday, as is 8 January 2027. The end lies before the start, so the window runs on into
 * Saturday, with slots at 22:00, 23:00, 0:00, 1:00 and 2:00.
 */
const NIGHT = { daysOfWeek: [5], startTime: '22:00', endTime: '02:00' };

test.each([
  ['the weekend is left out', WORKDAYS, '2027-01-08T17:30', '2027-01-11T09:00'],
  ['the end time is also a slot', WORKDAYS, '2027-01-08T16:59', '2027-01-08T17:00'],
  ['a slot at the current time is over', WORKDAYS, '2027-01-08T10:00', '2027-01-08T11:00'],
  ['seconds count', WORKDAYS, '2027-01-08T09:59:59.999', '2027-01-08T10:00'],
  [
    'slots keep their distance from the start time',
    { frequencyMinutes: 50 },
    '2027-01-08T10:05',
    '2027-01-08T10:40',
  ],
  ['a short window has one slot', { endTime: '09:50' }, '2027-01-07T09:01', '2027-01-08T09:00'],
  ['a night belongs to the day on which it starts', NIGHT, '2027-01-09T01:30', '2027-01-09T02:00'],
  [
    'after the last slot of a night, the next one is a week later',
    NIGHT,
    '2027-01-09T02:30',
    '2027-01-15T22:00',
  ],
  ['a Friday night does not include Saturday evening', NIGHT, '2027-01-09T21:59', '2027-01-15T22:00'],
  ['once a day', { frequencyMinutes: 1440 }, '2027-01-07T09:00', '2027-01-08T09:00'],
])('recurring: %s', (_what, changes, after, next) => {
  expect(wall(computeNextRecurringAt(rule(changes), at(after)))).toBe(wall(at(next)));
});

test('recurring runs are left out during a one-time window, unless that is paused', () => {
  const often = rule({ frequencyMinutes: 30, endTime: '13:00' });
  const window = { enabled: true, startsAt: at('2027-01-08T10:00'), endsAt: at('2027-01-08T12:00') };
  const after = at('2027-01-08T09:45');
  // Both ends of the window are covered: the slots from 10:00 to 12:00 drop out, and 12:30 is the
  // first one left.
  expect(computeNextRecurringAt(often, after, [window])).toBe(at('2027-01-08T12:30'));
  expect(computeNextRecurringAt(often, after, [{ ...window, enabled: false }])).toBe(at('2027-01-08T10:00'));
  // This covers about 52 days. The search gives up within that time and returns null, although the
  // rule has slots afterwards.
  const longer = { ...window, endsAt: at('2027-03-01T00:00') };
  expect(computeNextRecurringAt(often, after, [longer])).toBeNull();
});

test.each([{ enabled: false }, { frequencyMinutes: 0 }, { startTime: undefined }, { daysOfWeek: undefined }])(
  'a schedule that cannot run never does: %j',
  (changes) => {
    expect(computeNextRecurringAt(rule(changes as object), at('2027-01-08T10:00'))).toBeNull();
  },
);

test.each([
  [{ postFreqHrs: 0.33 }, '2027-01-08T08:00', '2027-01-08T08:20'],
  [{}, '2027-01-08T08:00', '2027-01-08T12:00'],
  [{ postFreqHrs: 0 }, '2027-01-08T08:00', '2027-01-08T12:00'],
  [{ postFreqHrs: 168 }, '2027-01-08T08:00', '2027-01-15T08:00'],
  [{ postFreqHrs: 24, dailyRunTime: '09:00' }, '2027-01-08T08:00', '2027-01-08T09:00'],
  [{ postFreqHrs: 24, dailyRunTime: '09:00' }, '2027-01-08T09:00', '2027-01-09T09:00'],
  [{ postFreqHrs: 24, dailyRunTime: '9:00' }, '2027-01-08T08:00', '2027-01-09T08:00'],
  [{ postFreqHrs: 4, dailyRunTime: '09:00' }, '2027-01-08T08:00', '2027-01-08T12:00'],
])('continuous: %j after %s', (settings, after, next) => {
  // 0.33 hours are 19.8 minutes, which become 20. The daily time counts only if it is written like
  // 09:00 and the interval is 24 hours; in the other cases the plain interval is added.
  expect(wall(computeNextContinuousAt(agent(settings), at(after)))).toBe(wall(at(next)));
});

/** The runs of one day and night, in the order in which they happen. */
function runsOf(changes: object, from: string, until: string): string[] {
  const runs: string[] = [];
  // Both clock changes fall on a Sunday, and the tests begin on the Saturday evening before.
  const daily = rule({ daysOfWeek: [0, 6], ...changes });
  // The current time itself is excluded, so passing the last run back in moves on.
  for (let time = computeNextRecurringAt(daily, at(from)); time && time < at(until); ) {
    runs.push(new Date(time).toTimeString().slice(0, 5));
    time = computeNextRecurringAt(daily, time);
  }
  return runs;
}

test('when the clocks change, no agent runs twice or is left out', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  onTestFinished(() => void vi.unstubAllEnvs());
  // On 31 October, clocks go back from 3:00 to 2:00. On 28 March, they go forward from 2:00 to 3:00.
  const autumn = ['2027-10-30T23:00', '2027-10-31T23:00'] as const;
  const spring = ['2027-03-27T23:00', '2027-03-28T23:00'] as const;
  const early = { startTime: '01:00', endTime: '04:00' };
  expect(runsOf(early, ...autumn)).toEqual(['01:00', '02:00', '03:00', '04:00']);
  // 2:00 does not exist on this day and turns into 3:00, which is a slot already; the two must
  // give one run.
  expect(runsOf(early, ...spring)).toEqual(['01:00', '03:00', '04:00']);
  const once = { startTime: '02:30', endTime: '02:45' };
  expect(runsOf(once, ...autumn)).toEqual(['02:30']);
  expect(runsOf(once, ...spring)).toEqual(['03:30']);
  const nine = { startTime: '09:00', endTime: '09:30' };
  expect([runsOf(nine, ...autumn), runsOf(nine, ...spring)]).toEqual([['09:00'], ['09:00']]);

  const daily = agent({ postFreqHrs: 24, dailyRunTime: '02:30' });
  const first = computeNextContinuousAt(daily, at(autumn[0]));
  // The first day has 25 hours, so adding 24 hours to its 02:30 would give 01:30.
  expect(wall(computeNextContinuousAt(daily, first))).toBe(wall(at('2027-11-01T02:30')));
});

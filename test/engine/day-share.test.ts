import { expect, onTestFinished, test, vi } from 'vitest';
import { runsOfDay } from '../../src/engine/automations/automations.ts';
import type { AgentModules } from '../../src/engine/contract/module.ts';
import { dailyCapFor } from '../../src/engine/daily-cap.ts';
import { shareOfRun } from '../../src/engine/day-share.ts';
import { type Agent, DAY, HOUR, type ScheduledRun } from '../../src/shared/shared.ts';
import { at, rule } from './automations/setup.ts';
import { agent, module } from './setup.ts';

const MIDNIGHT = at('2027-01-08T00:00');
const every = (hours: number, from = 0) =>
  Array.from({ length: Math.ceil((24 - from) / hours) }, (_, run) => MIDNIGHT + (from + run * hours) * HOUR);

interface Plan {
  limit: number;
  perRun: number;
  planned?: number;
  /** The computer is on from this hour. */
  from?: number;
  /** Default: true. */
  sleepsAtNight?: boolean;
  isChosen?: boolean;
}

/** How many texts are published in each run, if there is always something to say. */
function textsOf(runs: number[], plan: Plan): string {
  const { limit, perRun, planned = 0, from = 0, isChosen = false, sleepsAtNight = !isChosen } = plan;
  let sent = 0;
  const texts = runs.map((now) => {
    if (now < MIDNIGHT + from * HOUR) return '-';
    const room = Math.min(
      perRun,
      shareOfRun({ limit, perRun, planned, sent, runs, isChosen, sleepsAtNight }, now),
    );
    sent += room;
    return room;
  });
  return texts.join('');
}

test.each<[string, number[], Plan, string]>([
  [
    'a limit is spread over the hours in which people read',
    every(2),
    { limit: 20, perRun: 3 },
    '000033333320',
  ],
  ['a small limit is spread, too', every(2), { limit: 5, perRun: 3 }, '000011111000'],
  ['two posts are not published at night', every(4), { limit: 2, perRun: 1 }, '001100'],
  [
    'a text planned by the user replaces one of two posts',
    every(4),
    { limit: 2, perRun: 1, planned: 1 },
    '001000',
  ],
  [
    'two texts planned by the user replace both posts',
    every(4),
    { limit: 2, perRun: 1, planned: 2 },
    '000000',
  ],
  [
    'many posts need all runs, if each writes only one',
    every(2),
    { limit: 12, perRun: 1, sleepsAtNight: false },
    '111111111111',
  ],
  [
    'nobody is answered at night, even if fewer texts leave',
    every(2),
    { limit: 10, perRun: 1 },
    '000011111111',
  ],
  ['the evening makes up for a late start', every(2), { limit: 9, perRun: 3, from: 16 }, '--------3330'],
  [
    'an agent that only runs at night uses its limit at night',
    every(2).slice(0, 3),
    { limit: 3, perRun: 3 },
    '120',
  ],
  [
    'hours at night that the user has chosen count like those of the day',
    [0, 2, 4, 18, 20, 22].map((hour) => MIDNIGHT + hour * HOUR),
    { limit: 12, perRun: 3, isChosen: true },
    '222330',
  ],
  [
    'an agent that runs once a day uses its limit at once',
    [MIDNIGHT + 22 * HOUR],
    { limit: 3, perRun: 3 },
    '3',
  ],
])('%s', (_what, runs, plan, expected) => {
  expect(textsOf(runs, plan)).toBe(expected);
});

const hours = (agent: Agent, runs: ScheduledRun[] = []) =>
  runsOfDay(agent, at('2027-01-08T12:30'), runs).map((run) => (run - MIDNIGHT) / HOUR);
const planned = (runAt: number, status: ScheduledRun['status'] = 'scheduled') =>
  ({ id: `${runAt}`, runAt, status }) as ScheduledRun;

test('the runs of a day include scheduled ones, before and after now, and single planned ones', () => {
  const steady = agent('a', { schedulerOn: true, postFreqHrs: 5, nextRunAt: MIDNIGHT + 16 * HOUR });
  expect(hours(steady)).toEqual([1, 6, 11, 16, 21]);
  expect(hours({ ...steady, nextRunAt: MIDNIGHT + DAY + HOUR })).toEqual([0, 5, 10, 15, 20]);
  const ruled = agent('b', { schedulerOn: true, automationSchedule: rule({ frequencyMinutes: 240 }) });
  expect(hours(ruled)).toEqual([9, 13, 17]);
  const off = { ...ruled, schedulerOn: false };
  expect(
    hours(off, [planned(MIDNIGHT + 15 * HOUR), planned(MIDNIGHT + DAY), planned(MIDNIGHT, 'paused')]),
  ).toEqual([15]);
});

const STEADY = { schedulerOn: true, postFreqHrs: 2, nextRunAt: MIDNIGHT + 4 * HOUR };

test.each<[string, Partial<Agent>, ScheduledRun[], number]>([
  ['an agent that runs day and night answers nobody at night', STEADY, [], 0],
  ['it does at an hour for which the user has planned a run', STEADY, [planned(MIDNIGHT + 2 * HOUR)], 21],
  [
    'one with fixed hours keeps to them',
    {
      schedulerOn: true,
      automationSchedule: rule({ frequencyMinutes: 120, startTime: '02:00', endTime: '10:00' }),
    },
    [],
    27,
  ],
  ['posts leave at night, too', { ...STEADY, platform: 'threads-post', postLimitPerDay: 30 }, [], 21],
])('%s', (_what, settings, runs, left) => {
  vi.useFakeTimers({ toFake: ['Date'], now: MIDNIGHT + 2 * HOUR + 1 });
  onTestFinished(() => void vi.useRealTimers());
  const one = agent('a', settings);
  const services = {
    store: { getStateFile: () => '', loadAgents: () => [one], loadScheduledRuns: () => ({ a: runs }) },
    modules: { 'threads-reply': module(), 'threads-post': module() } as AgentModules,
    book: { sentToday: () => 0 },
    plannedToday: () => 0,
  };
  const type = one.platform === 'threads-post' ? 'post' : 'reply';
  const cap = dailyCapFor(services, one, { type }, { leaves: 'later' });
  expect(cap).toMatchObject({ left, ...(left === 0 && { keptFor: 'morning' }) });
});

import { describe, expect, test } from 'vitest';
import {
  dateTimeLabel,
  dayLabel,
  frequencyLabel,
  timeLabel,
} from '../../src/pages/main/automation/labels.ts';
import { temporaryPlan } from '../../src/pages/main/automation/plan.ts';
import { rowState } from '../../src/pages/main/automation/row-state.ts';
import type { TemporaryWindow } from '../../src/shared/shared.ts';
import { agent } from './agents.ts';
import { rule, window } from './schedules.ts';

const MINUTE = 60_000;

test('frequencies and days in words', () => {
  expect([1, 20, 60, 90, 120, 1440].map(frequencyLabel)).toEqual([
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

describe('the automation row', () => {
  const soon = window('soon', { startsAt: 5 * MINUTE, nextRunAt: 5 * MINUTE, frequencyMinutes: 60 });
  const later = window('later', { startsAt: 60 * MINUTE, nextRunAt: 60 * MINUTE });
  const paused = window('paused', { startsAt: 1, nextRunAt: 1, enabled: false });
  const hours = `${timeLabel('09:00')}–${timeLabel('17:30')}`;
  const weekdays = `Weekdays · ${hours} · every 2 hours`;

  const cases: [
    what: string,
    agent: Parameters<typeof agent>[1],
    windows: TemporaryWindow[],
    reads: [state: string, summary: string, oneTime?: string],
  ][] = [
    ['nothing set', {}, [], ['○ Off (No schedule set) → Start', 'posts live']],
    ['at its cadence', { schedulerOn: true }, [], ['● Running → Pause', 'posts live']],
    [
      'a rule',
      { schedulerOn: true, automationSchedule: rule() },
      [],
      ['● Scheduled → Pause', `${weekdays} · posts live`],
    ],
    [
      'a rule stopped with its agent',
      { automationSchedule: rule(), approvalMode: 'manual' },
      [],
      ['○ Paused → Resume', `${weekdays} · drafts for review`],
    ],
    [
      'a rule paused by itself, its agent started',
      { schedulerOn: true, automationSchedule: rule({ enabled: false }) },
      [],
      ['○ Paused → Resume', `${weekdays} · posts live`],
    ],
    [
      'windows only',
      {},
      [later, soon, paused],
      ['● Scheduled → Pause', `${dateTimeLabel(5 * MINUTE)} · hourly`, `Next: ${dateTimeLabel(5 * MINUTE)}`],
    ],
    ['paused windows only', {}, [paused], ['○ Paused → Resume', `${dateTimeLabel(1)} · every 20 min`]],
    [
      'a rule and windows',
      { schedulerOn: true, automationSchedule: rule() },
      [soon, later],
      ['● Scheduled → Pause', `${weekdays} · posts live · 2 one-time`],
    ],
    [
      'a rule paused by itself, and a window',
      { schedulerOn: true, automationSchedule: rule({ enabled: false }) },
      [soon],
      ['● Paused → Resume', `${weekdays} · posts live · 1 one-time`, `Next: ${dateTimeLabel(5 * MINUTE)}`],
    ],
    [
      'a cadence and windows of an agent that must be reviewed',
      { schedulerOn: true, platform: 'reddit-dm', approvalMode: 'auto' },
      [soon],
      ['● Running → Pause', 'every 4 hours · all day · drafts for review · 1 one-time'],
    ],
  ];
  test.each(cases)('%s', (_, fields, windows, [state, summary, oneTime = '']) => {
    const row = rowState(agent('maya', fields), windows);
    const badge = row.needsSchedule ? ' (No schedule set)' : '';
    expect(`${row.isLit ? '●' : '○'} ${row.word}${badge} → ${row.action}`).toBe(state);
    expect([row.summary, row.oneTime]).toEqual([summary, oneTime]);
  });
});

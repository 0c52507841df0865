/*
 * Tests the calculations behind the schedule without drawing a page: days and clock times, rows of
 * events, bands, swipes and colours. Days are consecutive whole numbers that momentOn turns into
 * timestamps in the local time zone, so the tests of days set that zone themselves. The tests of
 * bands build an agent's schedule from small fixtures and compare the hours it covers on each day
 * of a week.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { segmentsForDay, sideBySide } from '../../src/pages/main/schedule/band-rules.ts';
import { agentColor } from '../../src/pages/main/schedule/colors.ts';
import { dayOf, minuteOf, momentOn, nextHour, weekOf } from '../../src/pages/main/schedule/days.ts';
import { toRows } from '../../src/pages/main/schedule/rows.ts';
import { createSwipe } from '../../src/pages/main/schedule/swipe.ts';
import type { CatalogItem } from '../../src/shared/shared.ts';
import { rule, window } from './schedules.ts';

describe('days', () => {
  // Set before each test, so the one that moves to Kolkata does not affect the others. The void
  // drops the return value, as Vitest would treat a returned function as a cleanup.
  beforeEach(() => void vi.stubEnv('TZ', 'Europe/Berlin'));

  test('a week in which the clocks change has seven days with the right hours', () => {
    // On 29 March, clocks go forward from two to three. On 25 October, they go back from three to two.
    for (const sunday of ['2026-03-29', '2026-10-25']) {
      // Noon is far from midnight and from the clock change, so the date is beyond doubt.
      const day = dayOf(new Date(`${sunday}T12:00`).getTime());
      const monday = weekOf(day);
      // Eight days, from Monday to the next Monday, so that the last one lies beyond the clock
      // change. Adding 24 hours at a time would fail here: in March, Sunday would come out as
      // 10:30 instead of 9:30.
      const days = [0, 1, 2, 3, 4, 5, 6, 7].map((index) => momentOn(monday + index, 9, 30));
      expect(days.map((at) => new Date(at).getDay())).toEqual([1, 2, 3, 4, 5, 6, 0, 1]);
      expect(days.map(minuteOf)).toEqual(Array(8).fill(9 * 60 + 30));
      expect(days.map(dayOf)).toEqual([0, 1, 2, 3, 4, 5, 6, 7].map((index) => monday + index));
    }
    // On this day, half past two does not exist.
    expect(new Date(momentOn(dayOf(Date.parse('2026-03-29T12:00Z')), 2, 30)).getHours()).toBe(3);
  });

  test('events in an hour that occurs twice are shown at their clock time', () => {
    // This is 2:50 in summer time. The next two events follow 20 and 40 minutes later, at 2:10 and
    // 2:30 in winter time, so by the clock they come first: minutes 130 and 150 share a row, and
    // 170 gets its own.
    const first = Date.parse('2026-10-25T00:50Z');
    const events = [first, first + 20 * 60_000, first + 40 * 60_000];
    expect(toRows(events, minuteOf).map(({ minute, shown }) => [minute, shown.length])).toEqual([
      [130, 2],
      [170, 1],
    ]);
  });

  test('weeks begin on Monday', () => {
    const sunday = dayOf(new Date('2026-09-20T23:59').getTime());
    expect([sunday, sunday + 1].map((day) => day - weekOf(day))).toEqual([6, 0]);
  });

  test('the next hour is the current one if it has just begun, also in time zones with half hours', () => {
    vi.stubEnv('TZ', 'Asia/Kolkata');
    // Created after the zone is set, so it is ten o'clock in Kolkata. Full hours there fall on
    // half hours in UTC, so rounding the timestamp itself would give half past.
    const ten = new Date(2026, 8, 16, 10).getTime();
    expect([ten, ten + 1].map((at) => new Date(nextHour(at)).getHours())).toEqual([10, 11]);
    expect(new Date(nextHour(ten + 1)).getMinutes()).toBe(0);
  });
});

test('events that would overlap share a row, and a burst of events hides no later one', () => {
  const rows = (minutes: number[]) =>
    toRows(minutes, (minute) => minute).map(({ shown, hidden }) => [shown, hidden]);
  // The distance counts from the first event of a row: 630 is only 15 minutes after 615, but 30
  // after 600, so it starts a new row.
  expect(rows([600, 615, 630])).toEqual([
    [[600, 615], []],
    [[630], []],
  ]);
  expect(rows([0, 1, 2, 3])).toEqual([[[0, 1, 2, 3], []]]);
  // Four events fit in a row. With five, three are shown and the other two are hidden, still in
  // the same row.
  expect(rows([0, 1, 2, 3, 4])).toEqual([
    [
      [0, 1, 2],
      [3, 4],
    ],
  ]);
  // Minor events give way first. Of 0 to 4, the events 3 and 4 are kept, the one place left goes
  // to 0, and 1 and 2 are hidden. Those shown stay in order of time.
  const isMinor = (minute: number) => minute < 3;
  expect(toRows([0, 1, 2, 3, 4], (minute) => minute, isMinor)).toEqual([
    { minute: 0, shown: [0, 3, 4], hidden: [1, 2] },
  ]);
});

describe('bands', () => {
  /** A Monday. */
  const monday = dayOf(new Date(2026, 8, 14).getTime());
  const item = (recurring: object | null, temporary: object[] = []) =>
    ({ agentId: 'a', recurring, temporary, schedulerOn: true }) as CatalogItem;
  // One entry per day, Monday first, with the bands in hours. The days in a rule count from Sunday
  // as 0, so day 1 is at index 0 here and day 0 at index 6.
  const spans = (one: CatalogItem) =>
    Array.from({ length: 7 }, (_, index) =>
      segmentsForDay(one, monday + index).map(({ startMin, endMin }) => [startMin / 60, endMin / 60]),
    );
  const at = (day: number, hour: number) => momentOn(monday + day, hour);

  // A band past midnight is cut in two, and the rest belongs to the next day: the overnight rule
  // for Sunday also fills Monday from 0 to 2. An end at 00:00 means 24, and equal times mean the
  // whole day. The last case expects an empty week, not an error.
  test.each([
    [
      'by day',
      { daysOfWeek: [1, 6], startTime: '9:00', endTime: '17:30' },
      [[[9, 17.5]], [], [], [], [], [[9, 17.5]], []],
    ],
    [
      'overnight',
      { daysOfWeek: [0, 5], startTime: '22:00', endTime: '02:00' },
      [[[0, 2]], [], [], [], [[22, 24]], [[0, 2]], [[22, 24]]],
    ],
    [
      'until midnight',
      { daysOfWeek: [1], startTime: '20:00', endTime: '00:00' },
      [[[20, 24]], [], [], [], [], [], []],
    ],
    [
      'all day',
      { daysOfWeek: [2], startTime: '08:00', endTime: '08:00' },
      [[], [[0, 24]], [], [], [], [], []],
    ],
    ['at no time', { startTime: '24:00', endTime: '9.00' }, [[], [], [], [], [], [], []]],
  ])('a rule that runs %s', (_, fields, expected) => {
    expect(spans(item(rule(fields)))).toEqual(expected);
  });

  test('a one-time window is split at midnight, and one without a length is left out', () => {
    const windows = [
      window('w', { startsAt: at(1, 20), endsAt: at(2, 3) }),
      window('x', { startsAt: at(1, 20), endsAt: at(1, 20) }),
    ];
    // Window w runs from Tuesday 20:00 to Wednesday 3:00. Window x starts and ends at the same
    // moment and adds nothing, unlike a recurring rule with equal times.
    expect(spans(item(null, windows)).slice(0, 4)).toEqual([[], [[20, 24]], [[0, 3]], []]);
  });

  test('bands in a chain of overlaps are shown side by side', () => {
    const hours = (...all: [number, number][]) =>
      sideBySide(
        segmentsForDay(
          item(
            null,
            all.map(([from, to]) => window('w', { startsAt: at(0, from), endsAt: at(0, to) })),
          ),
          monday,
        ),
      ).map(({ column, columns }) => `${column}/${columns}`);
    // The first and third bands do not touch, but the second overlaps both, so all three count as
    // one chain and get three columns.
    expect(hours([9, 12], [11, 14], [13, 15])).toEqual(['0/3', '1/3', '2/3']);
    // A band that starts just when another ends does not overlap it, so both keep the full width.
    expect(hours([9, 17], [17, 18])).toEqual(['0/1', '0/1']);
    // There are at most four columns here: the fifth band shares the last one.
    expect(hours([9, 12], [9, 12], [9, 12], [9, 12], [9, 12]).at(-1)).toBe('3/4');
  });
});

test('a swipe turns one week, however long it coasts; a second swipe right after it turns another', () => {
  const swipe = createSwipe();
  let at = 0;
  // Sends moves 16 ms apart and keeps only the turns that happened. The clock carries over between
  // calls, so the second swipe starts right after the first has coasted.
  const turns = (...moves: [dx: number, dy: number][]) =>
    moves
      .map(([dx, dy]) => {
        at += 16;
        return swipe({ dx, dy, at }).turn;
      })
      .filter(Boolean);
  expect(turns([20, 2], [50, 5], [40, 0], [30, 0], [20, 0], [8, 0], [3, 0])).toEqual([1]);
  // The moves had shrunk to 3, so the jump to 30 counts as a new swipe although there was no
  // pause.
  expect(turns([30, 0], [45, 0])).toEqual([1]);
  // After this pause, a new gesture begins. Its first move is mostly vertical, and that settles
  // the direction: the wide sideways moves that follow at once turn nothing.
  at += 500;
  const upright = swipe({ dx: 3, dy: 8, at });
  expect(upright.isSideways).toBe(false);
  expect(turns([90, 0], [90, 0])).toEqual([]);
});

test('an agent without a chosen colour gets one that depends on its id', () => {
  // The exact colour is pinned, so a change in how ids are mapped to colours fails here. A chosen
  // colour takes precedence over it.
  expect(agentColor({ id: 'abc' })).toBe('#5b21b6');
  expect(agentColor({ id: 'abc', calendarColor: '#f87171' })).toBe('#f87171');
});

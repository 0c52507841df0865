/*
 * Checks the arithmetic that gives drafts their publishing times: catching up on overdue ones,
 * finding the next free time, respecting a daily limit, and deciding when a text is too late to go
 * out unasked. The current time is an argument wherever a function depends on it, so no clock is
 * mocked. Most cases build items as offsets from one fixed moment and compare the results as
 * offsets again; cases about days and hours use local calendar dates instead.
 */
import { expect, test } from 'vitest';
import {
  catchUp,
  gapBetween,
  isTooLate,
  moveToNow,
  nextSlot,
  spreadOverdue,
  timeWithRoom,
  waitsForItsHour,
  withRoom,
} from '../../src/backlog/times.ts';
import { DAY, type DraftType, HOUR, MINUTE, type ScheduledItem } from '../../src/shared/shared.ts';

const SECOND = 1000;
const now = 1_800_000_000_000;
/**
 * Each id is the item's position in the arguments, so the ids in a result show how the items were
 * reordered.
 */
const at = (...times: number[]) =>
  times.map(
    (time, index) => ({ id: String(index), type: 'reply', scheduledAt: now + time }) as ScheduledItem,
  );
/**
 * A missing list becomes an empty one here, so a result of undefined has to be checked without
 * this helper.
 */
const times = (items: readonly ScheduledItem[] = []) =>
  items.map(({ id, scheduledAt }) => [id, scheduledAt - now]);

test('overdue items keep their distances, except for those that are closer than a minute', () => {
  expect(times(spreadOverdue(at(HOUR, -20 * MINUTE, -19.5 * MINUTE, -30 * MINUTE), now))).toEqual([
    ['3', 0],
    ['1', 10 * MINUTE],
    ['2', 11 * MINUTE],
    ['0', HOUR],
  ]);
  expect(spreadOverdue(at(HOUR), now)).toBeUndefined();
});

test('items that were blocked for a while are published at the usual pace, and those in time are not changed', () => {
  // A distance longer than the gap shrinks to the gap, and a shorter one stays. The oldest item
  // keeps its overdue time and counts as now, so the next is due after one hour, the third 5
  // minutes later, and the last, almost a day behind, one more hour later.
  expect(times(catchUp(at(-DAY, -2 * DAY, -DAY + 5 * MINUTE, -SECOND), HOUR, now))).toEqual([
    ['1', -2 * DAY],
    ['0', HOUR],
    ['2', HOUR + 5 * MINUTE],
    ['3', 2 * HOUR + 5 * MINUTE],
  ]);
  const inTime = at(-SECOND, -9 * MINUTE);
  // The very same array comes back, which tells a caller that nothing changed.
  expect(catchUp(inTime, HOUR, now)).toBe(inTime);
});

test('if an item is moved to now, the overdue ones after it are moved as well', () => {
  const items = at(-10 * MINUTE, -5 * MINUTE, HOUR);
  expect(times(moveToNow(items, '0', now))).toEqual([
    ['0', 0],
    ['1', 5 * MINUTE],
    ['2', HOUR],
  ]);
  expect(times(moveToNow(items, '1', now))).toEqual([
    ['0', -10 * MINUTE],
    ['1', 0],
    ['2', HOUR],
  ]);
  expect(moveToNow(items, '2', now)).toBe(items);
});

test.each([
  ['nothing was done or planned', {}, 0],
  ['the agent acted 20 minutes ago', { lastAction: now - 20 * MINUTE }, 40 * MINUTE],
  ['it acted long ago', { lastAction: now - 2 * HOUR }, 0],
  ['the last suggested time is still ahead', { lastOffered: now + 40 * MINUTE }, 100 * MINUTE],
  ['the last suggested time has passed', { lastOffered: now - 2 * HOUR }, 0],
])('the next free time for a post when %s', (_when, facts, wanted) => {
  // The planned item is a reply, so it does not hold back a post. A planned post would push the
  // result to four hours.
  const slot = nextSlot(at(3 * HOUR), { type: 'post', gap: HOUR, now, ...facts });
  expect(slot - now).toBe(wanted);
});

test.each([
  ['right after midnight', 0, 5, true],
  ['at three', 15, 0, false],
  ['later', 16, 0, false],
])(
  "an item that yesterday’s limit delayed until three o'clock waits until three: %s",
  (_when, hour, minute, waits) => {
    const planned = new Date(2026, 8, 15, 15).getTime();
    const item = { ...at(0)[0], scheduledAt: planned, _heldOn: '2026-09-15' };
    expect(waitsForItsHour(item, new Date(2026, 8, 16, hour, minute).getTime())).toBe(waits);
    // This is still the day of the limit, so the item need not wait for the next day.
    expect(waitsForItsHour(item, planned + MINUTE), 'the limit was raised').toBe(false);
  },
);

const AFTERNOON = new Date(2026, 8, 15, 15).getTime();

// Lateness counts from the original plan: 3 hours of rest plus 1 make 4, which is too late, while
// 2 are not. An item held by the limit is due 24 hours later, so 25 hours mean 1 hour late and 28
// mean 4.
test.each<[string, Partial<ScheduledItem>, number, boolean]>([
  ['planned two hours ago', {}, 2, false],
  ['planned the evening before', {}, 12, true],
  ['delayed since then by a rest of the account', { _plannedFor: AFTERNOON - 3 * HOUR }, 1, true],
  ["delayed until today by yesterday's limit", { _heldOn: '2026-09-15' }, 25, false],
  ["delayed until today by yesterday's limit, and missed again", { _heldOn: '2026-09-15' }, 28, true],
  ['that may already be published', { _firstAttemptAt: AFTERNOON }, 30, false],
  ['that the user wanted to send again days ago', { _firstAttemptAt: AFTERNOON, _retry: true }, 30, true],
])('a text %s: whether the user is asked first', (_which, more, hours, isAsked) => {
  const item = { ...at(0)[0], scheduledAt: AFTERNOON, ...more };
  expect(isTooLate(item, AFTERNOON + hours * HOUR)).toBe(isAsked);
});

test('a full day is skipped, and the next one does not begin at midnight', () => {
  const noon = new Date(2026, 8, 16, 12).getTime();
  const day = (days: number, hour = 12) => new Date(2026, 8, 16 + days, hour).getTime();
  const planned = [day(0, 13), day(1, 12), day(1, 13), day(2, 12)].map((scheduledAt, index) => ({
    ...at(0)[0],
    id: String(index),
    type: 'post' as const,
    scheduledAt,
  }));
  const room = (cap?: { count: number; limit: number }) =>
    withRoom(day(0, 14), planned, { type: 'post', gap: HOUR, now: noon, cap });
  expect(room()).toBe(day(0, 14));
  expect(room({ count: 0, limit: 2 })).toBe(day(0, 14));
  // One published and one planned post fill today, and two planned ones fill tomorrow. The
  // published count applies to today only, so the third day has room, one gap after its post at
  // noon.
  expect(room({ count: 1, limit: 2 })).toBe(day(2, 13));
  expect(room({ count: 1, limit: 1 })).toBe(day(3));
});

test('an item whose day is full keeps its hour on the next day with room, and earlier ones go first', () => {
  const on = (day: number, hour = 9) => new Date(2026, 8, 16 + day, hour).getTime();
  const planned = [on(0), on(1), on(1), on(1), on(2, 8)].map(
    (scheduledAt, index) => ({ id: String(index), type: 'post', scheduledAt }) as ScheduledItem,
  );
  const turns = (cap?: { count: number; limit: number }) =>
    planned.map((item) => timeWithRoom(item, planned, { now: on(0, 8), cap }));
  // Today is full, so item 0 takes one of tomorrow's two places and item 1 the other. Items 2 and
  // 3 fill the day after, which pushes item 4 to the third day, still at eight.
  expect(turns({ count: 2, limit: 2 })).toEqual([on(1), on(1), on(2), on(2), on(3, 8)]);
  expect(turns()).toEqual(planned.map(({ scheduledAt }) => scheduledAt));
});

test.each<[DraftType, 'reddit-reply' | 'instagram', number]>([
  ['reply', 'reddit-reply', 45 * SECOND],
  ['comment', 'instagram', HOUR],
  ['post', 'reddit-reply', HOUR],
])('a %s of %s keeps its distance from the last one planned', (type, platform, gap) => {
  const items = at(3 * HOUR).map((item) => ({ ...item, type }));
  expect(nextSlot(items, { type, gap: gapBetween(type, platform), now }) - now).toBe(3 * HOUR + gap);
});

/*
 * Checks that texts for one platform keep a minimum distance, counted from the moment the previous
 * one really left. Turns are taken up front and each waits for the end of the one before. The
 * pause is mocked to resolve at once, so only its arguments show how long the wait would be.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { createTextSpacing } from '../../src/engine/text-spacing.ts';
import { MINUTE } from '../../src/shared/shared.ts';

vi.mock('node:timers/promises', () => ({ setTimeout: vi.fn(async () => {}) }));
afterEach(() => void vi.useRealTimers());

test('a text keeps its distance to the one before it, however late that one has left', async () => {
  vi.useFakeTimers({ toFake: ['performance', 'Date'] });
  const turnOf = createTextSpacing(MINUTE);
  const [first, second, third] = Array.from({ length: 3 }, () => turnOf({ platform: 'twitter-post' }));
  expect(turnOf({ platform: 'threads-post' }).begins).toBeUndefined();
  expect([first.begins, first.leavesAt, second.leavesAt]).toEqual([
    undefined,
    undefined,
    Date.now() + MINUTE,
  ]);
  // A run held the browser.
  vi.advanceTimersByTime(10 * MINUTE);
  first.end(true);
  await second.begins;
  // Although ten minutes have passed since the turns were taken, the wait is a full minute,
  // because it counts from end(true).
  expect(vi.mocked(pause).mock.calls).toEqual([[MINUTE, undefined, { ref: false }]]);
  // The user took the second one back, so the third can leave in its place.
  vi.advanceTimersByTime(MINUTE);
  second.end(false);
  await third.begins;
  // The minute since the first text left is already over, so the third needs no second pause.
  expect(pause).toHaveBeenCalledTimes(1);
});

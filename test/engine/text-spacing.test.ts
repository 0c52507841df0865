import { afterEach, expect, test, vi } from 'vitest';
import { createTextSpacing } from '../../src/engine/text-spacing.ts';
import { MINUTE } from '../../src/shared/shared.ts';

afterEach(() => void vi.useRealTimers());

test('a text keeps its distance to the one before it, however late that one has left', () => {
  vi.useFakeTimers({ toFake: ['performance', 'Date'] });
  const turnOf = createTextSpacing(MINUTE);
  const [first, second, elsewhere] = (['twitter-reply', 'twitter-post', 'threads-reply'] as const).map(
    (platform) => turnOf({ platform }),
  );
  expect([first.leavesAt, second.leavesAt, elsewhere.leavesAt]).toEqual([
    undefined,
    Date.now() + MINUTE,
    undefined,
  ]);
  // A run held the browser.
  vi.advanceTimersByTime(10 * MINUTE);
  first.left();
  expect([second.waitMs(), turnOf({ platform: 'twitter-reply' }).waitMs()]).toEqual([MINUTE, MINUTE]);
  expect(elsewhere.waitMs()).toBeLessThanOrEqual(0);
});

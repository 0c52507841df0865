// The view of a page on a busy computer, where pictures and clicks arrive late.

import type { CDPSession } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { watchForFreeze } from '../../src/platform/view/freeze.ts';
import { type InputMessage, sendInput } from '../../src/platform/view/input.ts';

test('a late picture of the page before does not hide that no more pictures come', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [onFreeze, askAgain] = [vi.fn(), vi.fn()];
  const watch = watchForFreeze({ onFreeze, askAgain });
  // Each round ends with ten seconds in which no second picture comes. Both counters must go up by
  // one each time, from [1, 1] to [2, 2], so a picture that came right after `expect` does not
  // count as the one being waited for.
  for (const times of [1, 2]) {
    watch.expect();
    watch.see('the page before', true);
    await vi.advanceTimersByTimeAsync(10_000);
    expect([askAgain.mock.calls.length, onFreeze.mock.calls.length]).toEqual([times, times]);
  }

  watch.expect();
  watch.see('the page', true);
  // This time the question is answered at once with the same picture. An unchanged page is not a
  // frozen one, so `onFreeze` stays at two calls.
  askAgain.mockImplementationOnce(() => watch.see('the page', true));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(onFreeze, 'once more the same picture: all is well').toHaveBeenCalledTimes(2);
});

test.each([true, false])(
  'letters typed right after a click wait for it, unless the page hangs',
  async (arrives) => {
    const letters: string[] = [];
    // The promise stands for the browser's reply to the click. A message without text waits for it
    // in the double below, so the test decides when the click is done, or leaves it open for good.
    const { promise: click, resolve: arrive } = Promise.withResolvers<void>();
    const client = {
      async send(_method: string, { text }: { text?: string }) {
        if (text) letters.push(text);
        else await click;
      },
    } as unknown as CDPSession;
    const send = (message: object) => sendInput(client, { modifiers: 0, ...message } as InputMessage, 1);
    send({ type: 'mouse', kind: 'mousePressed', x: 1, y: 1, button: 0, buttons: 1, clicks: 1 });
    for (const text of 'maya') send({ type: 'text', text });
    // Gives promise callbacks that are ready a turn. A letter that did not wait for the click
    // would be in the list by now.
    await new Promise(setImmediate);
    expect(letters).toEqual([]);
    if (arrives) arrive();
    await expect.poll(() => letters.join('')).toBe('maya');
  },
);

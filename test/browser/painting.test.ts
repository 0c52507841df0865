/*
 * Checks how provePainting decides that a view is being drawn when pictures come slowly or not at
 * all. A fake view fails each screenshot whose timeout is shorter than its drawing time, and
 * mocked repairs count how often they are tried.
 */
import { expect, test, vi } from 'vitest';
import { provePainting } from '../../src/browser/painting.ts';
import type { View } from '../../src/platform/platform.ts';

/** A view that needs this long for each picture. */
function viewDrawing(ms: number): View {
  // Time is only compared, never spent: at 12,000 a timeout of 5,000 throws at once and one of
  // 30,000 succeeds. A call without a timeout counts as 0 and fails.
  const send = async (method: string, _options: unknown, { timeout = 0 } = {}) => {
    if (method === 'Page.captureScreenshot' && timeout < ms) throw new Error('It timed out.');
    return { data: '' };
  };
  const page = { createCDPSession: async () => ({ send, detach: async () => {} }) };
  return { page, navigations: () => 0, isBusyLoading: () => false } as unknown as View;
}

function prove(view: View) {
  const repairs = { place: vi.fn(async () => {}), rebuild: vi.fn(async () => {}), warn: vi.fn() };
  return { ...repairs, proof: provePainting({ view: async () => view, ...repairs }) };
}

test('on a busy computer a slow picture is accepted once all repairs have been tried', async () => {
  const busy = viewDrawing(12_000);
  const { proof, place, rebuild } = prove(busy);
  expect(await proof).toBe(busy);
  expect([place, rebuild].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  // No finite timeout reaches Infinity, so even the most patient attempt fails and the proof has
  // to reject.
  await expect(prove(viewDrawing(Infinity)).proof).rejects.toThrow(
    'In-app browser is not rendering (no picture within 30 seconds). Restart Tarvo AI if this persists.',
  );
});

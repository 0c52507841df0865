// Going back and forward in a visible page, as in a browser.

import type { CDPSession } from 'puppeteer-core';
import type { InputMessage } from './input.ts';

const IS_MAC = process.platform === 'darwin';
const [ALT, META] = [1, 4];

/** Which step a key stands for: back, forward, or none. */
export function stepOf(message: InputMessage): -1 | 0 | 1 {
  if (message.type !== 'key' || message.kind !== 'rawKeyDown') return 0;
  const [held, back, forward] = IS_MAC ? [META, '[', ']'] : [ALT, 'ArrowLeft', 'ArrowRight'];
  if (message.modifiers !== held) return 0;
  return message.key === back ? -1 : message.key === forward ? 1 : 0;
}

/**
 * The page at this distance in the history; null when there is none. The first entry of each view is an empty
 * page.
 */
async function entryAt(client: CDPSession, step: number) {
  const { currentIndex, entries } = await client.send('Page.getNavigationHistory');
  const entry = entries[currentIndex + step];
  return entry && /^https?:/.test(entry.url) ? entry : null;
}

export const canGoBack = async (client: CDPSession): Promise<boolean> => (await entryAt(client, -1)) !== null;

export async function go(client: CDPSession, step: number): Promise<void> {
  const entry = await entryAt(client, step);
  if (entry) await client.send('Page.navigateToHistoryEntry', { entryId: entry.id });
}

// Opens web pages in the user's own browser.

import { isDone } from './done.ts';

const LONG_ENOUGH_TO_COPY = 15_000;

/** Shows a message if no browser can be opened. */
export async function openOutside(url: string): Promise<void> {
  await isDone(tarvo.openUrl(url), 'No browser opened.', LONG_ENOUGH_TO_COPY);
}

// Web pages for which the user's own browser opens.

import { isDone } from './done.ts';

const LONG_ENOUGH_TO_COPY = 15_000;

/** Says so when none opens. */
export async function openOutside(url: string): Promise<void> {
  await isDone(tarvo.openUrl(url), 'No browser opened.', LONG_ENOUGH_TO_COPY);
}

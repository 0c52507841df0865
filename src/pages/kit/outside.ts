// Web pages for which the user's own browser opens.

import { answerTo } from '../../shared/shared.ts';
import { showSimpleToast } from './toast.ts';

const LONG_ENOUGH_TO_COPY = 15_000;

/** Says so when none opens. */
export async function openOutside(url: string): Promise<void> {
  const answer = await answerTo(tarvo.openUrl(url));
  if (!answer.ok) showSimpleToast(answer.error || 'No browser opened.', LONG_ENOUGH_TO_COPY);
}

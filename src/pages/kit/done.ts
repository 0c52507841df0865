// Requests of which only a refusal is of interest.

import { answerTo, type IpcResult } from '../../shared/shared.ts';
import { showSimpleToast } from './toast.ts';

/** Whether the request succeeded. If not, the user is told why, or `otherwise` if no reason came. */
export async function isDone(
  request: Promise<IpcResult<unknown>>,
  otherwise = 'Something went wrong.',
  shownMs?: number,
): Promise<boolean> {
  const answer = await answerTo(request);
  if (!answer.ok) showSimpleToast(answer.error || otherwise, shownMs);
  return answer.ok;
}

// For requests of which only a refusal matters.

import { answerTo, type IpcResult } from '../../shared/shared.ts';
import { showSimpleToast } from './toast.ts';

/** Whether the request succeeded. If not, shows the reason to the user, or `otherwise` if there is none. */
export async function isDone(
  request: Promise<IpcResult<unknown>>,
  otherwise = 'Something went wrong.',
  shownMs?: number,
): Promise<boolean> {
  const answer = await answerTo(request);
  if (!answer.ok) showSimpleToast(answer.error || otherwise, shownMs);
  return answer.ok;
}

// Requests of the buttons under a card. After a refusal, the user is told why, and the card is read again.

import type { IpcResult } from '../../../shared/shared.ts';
import { isDone, showSimpleToast } from '../../kit/kit.ts';
import { readAgent } from '../state.ts';

export async function change(
  agentId: string,
  request: Promise<IpcResult<unknown>>,
  { done, refusal }: { done?: string; refusal: string },
): Promise<void> {
  if ((await isDone(request, refusal)) && done) showSimpleToast(done);
  await readAgent(agentId);
}

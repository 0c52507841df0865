// The requests for the buttons below a card. After a refusal, the reason is shown and the card is updated.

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

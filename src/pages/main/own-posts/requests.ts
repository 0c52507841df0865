// What the buttons under a card ask for. A refusal is told, and then the card shows what holds.

import { answerTo, type IpcResult } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { readAgent } from '../state.ts';

export async function change(
  agentId: string,
  request: Promise<IpcResult<unknown>>,
  { done, refusal }: { done?: string; refusal: string },
): Promise<void> {
  const answer = await answerTo(request);
  if (!answer.ok) showSimpleToast(answer.error || refusal);
  else if (done) showSimpleToast(done);
  await readAgent(agentId);
}

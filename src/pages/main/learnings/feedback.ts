// What the user did to a draft goes to the agent's memory, which decides by itself whether it learns from it.

import { answerTo, type FeedbackInput } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';

export async function saveDraftFeedback(agentId: string, entry: FeedbackInput) {
  const answer = await answerTo(tarvo.saveFeedback({ agentId, entry }));
  // What was learned is told by an event; only a wish not to teach needs a word here.
  if (answer.recorded === false && entry.action === 'edited' && entry.teach === false) {
    showSimpleToast('Saved. Tarvo did not learn from this edit.');
  }
  return answer;
}

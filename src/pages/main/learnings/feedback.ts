// Reports to the agent what the user did with a draft. The agent decides whether it learns from that.

import { answerTo, type FeedbackInput } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';

export async function saveDraftFeedback(agentId: string, entry: FeedbackInput) {
  const answer = await answerTo(tarvo.saveFeedback({ agentId, entry }));
  // An event reports what was learned. Only the wish not to teach is confirmed here.
  if (answer.recorded === false && entry.action === 'edited' && entry.teach === false) {
    showSimpleToast('Saved. Tarvo did not learn from this edit.');
  }
  return answer;
}

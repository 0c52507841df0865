// Public texts that agents wrote for review, and everything that the user can do with them.

import { showSimpleToast } from '../../kit/kit.ts';
import { hasTurn, isBack } from './decisions.ts';
import { startGenerating } from './generating.ts';
import { addDraft, readAllDrafts, readDrafts } from './known-drafts.ts';
import './drafts.css';

export { draftsButton, generateButton } from './cards.ts';
export { draftFor } from './known-drafts.ts';
export { isRedditPost, redditFields } from './reddit-post.ts';
export { draftSource } from './source.ts';
export { personName } from './subject.ts';

/**
 * In milliseconds. The wait restarts with each mutation, so a burst of them leads to one reload
 * after the last.
 */
const REFRESH_AFTER = 200;

export function startDrafts(): void {
  startGenerating();
  tarvo.onInit(readAllDrafts);
  // Here and in the next listener, the fields other than the two ids are passed on whole: they
  // tell whether the draft is waiting and when it leaves, or why it came back.
  tarvo.onBacklogItemTurn(({ agentId, itemId, ...how }) => hasTurn({ agentId, draftId: itemId }, how));
  tarvo.onBacklogItemBack(({ agentId, itemId, ...why }) => isBack({ agentId, draftId: itemId }, why));
  tarvo.onBacklogItemReady(({ agentId, item }) => addDraft(agentId, item));
  tarvo.onPendingItemReady(({ agentId, item }) => addDraft(agentId, item));
  tarvo.onPendingBacklogUpdated(async ({ agentId, action, source }) => {
    // Awaited so that the list has been read again before the toast announces the new text.
    // Updates from other sources are read without a message.
    await readDrafts(agentId);
    if (source === 'mcp' && action === 'updated') showSimpleToast('Draft updated from Codex and saved.');
  });
  let refreshing: ReturnType<typeof setTimeout> | undefined;
  tarvo.onMcpMutated(() => {
    clearTimeout(refreshing);
    refreshing = setTimeout(readAllDrafts, REFRESH_AFTER);
  });
}

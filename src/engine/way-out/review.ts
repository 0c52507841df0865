// Texts that the user does not review are read by the model first. What it objects to is left to the user,
// since a stranger can get a model to promise a lot.

import { modelLabel } from '../../shared/shared.ts';
import type { NewDraft, Work } from '../contract/work.ts';

type Unread = Pick<NewDraft, 'type' | 'content' | 'context'>;

/** Whether the text is left to the user, who finds it among the drafts. To be asked before it is sent. */
export async function isLeftToUser(work: Work<unknown>, draft: Unread): Promise<boolean> {
  const unreadBecause = await work.readFirst(draft.content);
  if (!unreadBecause) return false;
  const { agentId, config } = work;
  const isKept = work.keepForReview?.({
    id: `${agentId}-unread-${Date.now()}`,
    model: modelLabel(config.provider, config),
    ...draft,
    context: { ...draft.context, unreadBecause },
  });
  const what = `Not sent unread, because it ${unreadBecause}: "${draft.content.slice(0, 120)}"`;
  const where = isKept ? 'It waits for your review.' : 'No room is left among your drafts.';
  work.emit('log', { level: 'warn', msg: `${what} ${where}` });
  return true;
}

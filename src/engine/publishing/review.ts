// For texts that the user does not review: the model reads them first. If it objects, the user has to decide,
// since a stranger's post can make a model promise things.

import { modelLabel } from '../../shared/shared.ts';
import type { NewDraft, Work } from '../contract/work.ts';

type Unread = Pick<NewDraft, 'type' | 'content' | 'context'>;

/** Whether the text was put among the drafts for the user instead. Ask this before sending it. */
export async function isLeftToUser(work: Work<unknown>, draft: Unread): Promise<boolean> {
  const unreadBecause = draft.context.unreadBecause || (await work.readFirst(draft.content));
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

// For texts that the user does not review: the model reads them first. If it objects, the user has to decide,
// since a stranger's post can make a model promise things.

import { modelLabel } from '../../shared/shared.ts';
import type { NewDraft, Work } from '../contract/work.ts';

type Unread = Pick<NewDraft, 'type' | 'content' | 'context'>;

export const QUEUE_FULL = 'Its review queue was full. Review some drafts first.';

/**
 * Puts the text among the drafts for the user if nobody may send it unread. Ask this before sending it; undefined
 * means that it may leave.
 */
export async function leaveToUser(
  work: Work<unknown>,
  draft: Unread,
): Promise<'kept' | 'no-room' | undefined> {
  const unreadBecause = draft.context.unreadBecause || (await work.readFirst(draft.content));
  if (!unreadBecause) return undefined;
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
  return isKept ? 'kept' : 'no-room';
}

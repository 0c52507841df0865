// What nobody reviews is looked through for what only a person may say in their own name. A stranger gets a model to
// promise a lot.

import { delicateParts } from '../../generation/generation.ts';
import { modelLabel } from '../../shared/shared.ts';
import type { NewDraft, Work } from '../work.ts';
import { ownTexts } from './own-texts.ts';

type Unread = Pick<NewDraft, 'type' | 'content' | 'context'>;

/** Whether the text is left to the user, who finds it among the drafts. To be asked before it is sent. */
export function isLeftToUser(work: Work<unknown>, draft: Unread): boolean {
  const delicate = delicateParts(withoutOwnWords(work, draft.content));
  if (delicate.length === 0) return false;
  const { agentId, config } = work;
  const unreadBecause = delicate.join(', and ');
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

const FEWEST_WORDS = 3;

/** What the user wants to be said, such as "try it free for a month". */
function withoutOwnWords(work: Work<unknown>, text: string): string {
  const phrases = ownTexts(work).filter((own) => own.trim().split(/\s+/).length >= FEWEST_WORDS);
  return phrases.reduce((rest, phrase) => rest.replaceAll(phrase.trim(), ' '), text);
}

// Lets the model improve the text that the user is editing. The result is an unsaved edit that can be undone
// once.

import { answerTo } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { nowWith, textOf, typeInto, underWayWith, working } from './edits.ts';
import { book, emailActionError } from './known-emails.ts';

export async function polish(id: string, mode: 'grammar' | 'concise'): Promise<void> {
  await working(id, 'polishing', async () => {
    const email = book.emails.get(id);
    const before = email && textOf(email).bodyText;
    if (!email || !before?.trim()) return;
    const answer = await answerTo(tarvo.polishEmailDraft({ agentId: email.agentId, bodyText: before, mode }));
    if (!answer.ok) return emailActionError(answer);
    nowWith(id, { beforePolish: before });
    typeInto(id, { bodyText: answer.bodyText });
    showSimpleToast(`${mode === 'concise' ? 'Tightened' : 'Cleaned up'} — hit Save edit to keep it`);
  });
}

export function undoPolish(id: string): void {
  const { beforePolish: bodyText } = underWayWith(id);
  if (bodyText === undefined) return;
  nowWith(id, { beforePolish: undefined });
  typeInto(id, { bodyText });
  showSimpleToast('Restored your version');
}

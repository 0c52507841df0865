// Lets the model improve the text that the user is editing. The result is an unsaved edit that can be undone
// once.

import { answerTo } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { setUiState, textOf, typeInto, uiStateOf, working } from './edits.ts';
import { book, emailActionError } from './known-emails.ts';

/**
 * Works on the text as shown, including unsaved typing, and stores the answer as typed text.
 * Nothing is saved until storeEdit runs.
 */
export async function polish(id: string, mode: 'grammar' | 'concise'): Promise<void> {
  await working(id, 'polishing', async () => {
    const email = book.emails.get(id);
    const before = email && textOf(email).bodyText;
    if (!email || !before?.trim()) return;
    const answer = await answerTo(tarvo.polishEmailDraft({ agentId: email.agentId, bodyText: before, mode }));
    if (!answer.ok) return emailActionError(answer);
    // Set only after a successful answer, so a refusal keeps the earlier undo text. A second
    // polish overwrites it, and undo then goes back just one step.
    setUiState(id, { beforePolish: before });
    typeInto(id, { bodyText: answer.bodyText });
    showSimpleToast(`${mode === 'concise' ? 'Tightened' : 'Cleaned up'} — hit Save edit to keep it`);
  });
}

export function undoPolish(id: string): void {
  const { beforePolish: bodyText } = uiStateOf(id);
  if (bodyText === undefined) return;
  // Cleared before the text is restored, so a second call finds nothing to undo.
  setUiState(id, { beforePolish: undefined });
  typeInto(id, { bodyText });
  showSimpleToast('Restored your version');
}

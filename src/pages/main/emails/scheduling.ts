// The planned time of an e-mail.

import { answerTo, DAY, type EmailQueueItem } from '../../../shared/shared.ts';
import { datetimeInput, showSimpleToast } from '../../kit/kit.ts';
import { pickedMoment, schedulePanel } from '../schedule-panel.ts';
import { setUiState, storeEdit, uiStateOf, working } from './edits.ts';
import { book, emailActionError } from './known-emails.ts';
import { emailIsScheduled } from './order.ts';
import { refreshEmails } from './refresh.ts';
import { momentText } from './times.ts';
import { decided, focusIn } from './view.ts';

/**
 * Stores a suggested time as the `schedule` state of the e-mail, which makes emailSchedulePanel
 * return a panel in place of the usual buttons. The focus moves only after that, since the input
 * does not exist before.
 */
export async function askWhen(id: string): Promise<void> {
  await working(id, 'scheduling', async () => {
    const email = book.emails.get(id);
    if (email) setUiState(id, { schedule: await suggested(email) });
  });
  focusIn(id, '.schedule-panel input');
}

async function suggested(email: EmailQueueItem): Promise<{ at: string; hint: string }> {
  if (emailIsScheduled(email)) {
    // A missing or unreadable date makes Date.parse return NaN, which is falsy, so the picker then
    // starts at the current time.
    const at = Date.parse(email.scheduledAt ?? '') || Date.now();
    return { at: datetimeInput(at), hint: 'Currently scheduled — pick a new time.' };
  }
  const answer = await answerTo(tarvo.getEmailScheduleDefault({ messageId: email.id }));
  // A failed answer, or one without a time, falls back to one day from now.
  const at = (answer.ok && answer.whenMs) || Date.now() + DAY;
  const label = answer.ok && answer.localLabel;
  return { at: datetimeInput(at), hint: label ? `Suggested: ${label}` : 'Pick a send time.' };
}

/**
 * Returns undefined while no time is being picked, and editableText then shows the buttons through
 * `??`.
 */
export function emailSchedulePanel(email: EmailQueueItem) {
  const { id } = email;
  const { schedule, work } = uiStateOf(id);
  if (!schedule) return undefined;
  return schedulePanel({
    ...schedule,
    label: emailIsScheduled(email) ? 'Reschedule' : 'Schedule send',
    isBusy: work === 'scheduling',
    // The picked time is kept in the UI state, so the next drawing shows it instead of the
    // suggestion.
    pick: (at) => setUiState(id, { schedule: { ...schedule, at } }),
    done: (at) => setTime(id, at),
    cancel() {
      setUiState(id, { schedule: undefined });
      // The panel took the place of the button with the class `when`, so the focus goes back to
      // that button.
      focusIn(id, '.when');
    },
  });
}

async function setTime(id: string, picked: string): Promise<void> {
  const whenMs = pickedMoment(picked);
  if (whenMs === undefined) return;
  await working(id, 'scheduling', async () => {
    // If the edit cannot be stored, nothing is scheduled. The e-mail is looked up only after this
    // wait, because it may have changed or gone in the meantime.
    if (!(await storeEdit(id))) return;
    const email = book.emails.get(id);
    if (!email) return;
    const { agentId, subject, bodyText } = email;
    const chosen = { agentId, messageId: id, whenMs };
    // Only the first scheduling sends the subject and text along; a new time for a planned e-mail
    // needs just the ids and the moment.
    const answer = await answerTo(
      emailIsScheduled(email)
        ? tarvo.rescheduleEmail(chosen)
        : tarvo.scheduleEmailSend({ ...chosen, subject, bodyText }),
    );
    // The `schedule` state is cleared only further down, so after an error the panel stays open
    // with the picked time.
    if (!answer.ok) return emailActionError(answer);
    setUiState(id, { schedule: undefined });
    const waits = answer.heldBack ? `. As things are, it will wait: ${answer.heldBack}` : '';
    const from = email.fromEmail ? `, from ${email.fromEmail}` : '';
    showSimpleToast(`Scheduled for ${momentText(answer.scheduledAt || whenMs)}${from}${waits}`);
    decided(id);
    await refreshEmails();
  });
}

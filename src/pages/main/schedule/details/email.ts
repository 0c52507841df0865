// The dialog for an approved e-mail with a planned time. Changes are saved while the user is typing.

import { html, nothing } from 'lit-html';
import { answerTo } from '../../../../shared/shared.ts';
import { type Overlay, workButton } from '../../../kit/kit.ts';
import { openEmailOutreachTab, requestSending } from '../../emails/emails.ts';
import { keepOpenText } from '../../open-text.ts';
import { refreshCalendar } from '../feed.ts';
import { showCalendarToast } from '../toasts.ts';
import { createAutosave } from './autosave.ts';
import { doneButton, type EventOf, openDetail, scheduledMeta, waitsWhileOpen } from './frame.ts';

/**
 * The fields write to typed, while event and context hold what was last saved. Autosave compares
 * the two and copies typed values over once the server has accepted them.
 */
export function openEmail(event: EventOf<'scheduled-email'>): void {
  const { agentId, context } = event;
  const { messageId, campaignId, toEmail, toName, company, error } = context;
  const typed = { subject: context.subject, text: event.content };
  const autosave = createAutosave({
    draw: () => modal.draw(),
    // The subject is compared without outer spaces, because it is stored that way: "Hello " is no
    // change from "Hello". The text is compared exactly, so a new line at its end is saved.
    isNew: () => typed.subject.trim() !== context.subject || typed.text !== event.content,
    problem: () => (typed.subject.trim() && typed.text.trim() ? '' : 'An email needs a subject and a text.'),
    async store() {
      // Copied before the request, since the user may go on typing. Only what was sent may be
      // recorded as saved; later letters then still count as new.
      const [subject, bodyText] = [typed.subject.trim(), typed.text];
      const answer = await answerTo(tarvo.updateEmailDraft({ agentId, messageId, subject, bodyText }));
      // The inner assign changes context in place and returns it, so event.context and the context
      // used by isNew remain one object.
      if (answer.ok)
        Object.assign(event, { content: bodyText, context: Object.assign(context, { subject }) });
      return answer;
    },
  });
  // The returned function is called on closing, after the last save has ended.
  const letGo = keepOpenText(agentId, messageId);
  const write = (field: keyof typeof typed) => (input: Event) => {
    typed[field] = (input.target as HTMLInputElement).value;
    autosave.typed();
  };

  // A refused text stops the sending and leaves the dialog open with the reason. After closing,
  // the result can only be told by a toast.
  async function send(): Promise<void> {
    if (!(await autosave.finish())) return;
    modal.close();
    const answer = await requestSending({ agentId, messageId });
    if (!answer.ok) return showCalendarToast(answer.error || 'Could not send.');
    showCalendarToast(`Sending to ${toEmail || 'prospect'} — watch the Outreach tab for progress.`);
    await refreshCalendar();
  }
  // Closes only on success, so after a failure the user still has the dialog.
  async function unschedule(): Promise<void> {
    const answer = await answerTo(tarvo.cancelEmailSchedule({ agentId, messageId }));
    if (!answer.ok) return showCalendarToast(answer.error || 'Could not cancel.');
    showCalendarToast('Schedule cancelled — the draft is back in the Outreach review pile.');
    modal.close();
    await refreshCalendar();
  }
  const openOutreach = () => {
    modal.close();
    openEmailOutreachTab(agentId, campaignId);
  };

  const modal: Overlay = openDetail({
    title: event.title,
    look: 'accent',
    meta: scheduledMeta(event, () => modal.draw()),
    // The focusout event bubbles, so one listener saves when the user leaves either field, without
    // waiting for the typing pause.
    body: () => html`<div class="scheduled-text" @focusout=${() => autosave.left()}>
      <p class="dim">To: ${toName ? `${toName} · ` : ''}${toEmail}${company ? ` (${company})` : ''}</p>
      ${error ? html`<p class="dim">Waits: ${error}</p>` : nothing}
      <input class="input" aria-label="Subject" spellcheck="false" .value=${typed.subject} @input=${write('subject')} />
      <textarea class="input" rows="9" aria-label="Text" placeholder="Email body…" .value=${typed.text} @input=${write('text')}></textarea>
      ${autosave.hint()} ${error ? nothing : waitsWhileOpen(event)}
    </div>`,
    actions: () => html`
      ${workButton({ label: 'Cancel schedule', look: 'quiet', run: unschedule })}
      <button class="button" @click=${openOutreach}>Open in Outreach</button>
      ${workButton({ label: 'Send now', disabled: !autosave.canStore(), run: send })}
      ${doneButton(autosave, () => modal)}`,
    // Runs however the dialog is closed. With finally, the text is let go even if the save fails.
    onClose: () => autosave.left().finally(letGo),
  });
}

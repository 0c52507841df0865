// The right side of an e-mail: its text, which can be edited in place, and the buttons for it.

import { html, nothing } from 'lit-html';
import { type EmailQueueItem, isHold, isListed, several } from '../../../shared/shared.ts';
import { COMMAND_KEY, icon, menuButton, workButton } from '../../kit/kit.ts';
import { teachesByDefault, teachToggle } from '../learnings/learnings.ts';
import {
  approve,
  cancelSchedule,
  markReplied,
  releaseHold,
  saveEdit,
  sendNow,
  skip,
  unapprove,
  useAsReference,
} from './decisions.ts';
import { isEdited, setUiState, textOf, typeInto, uiStateOf } from './edits.ts';
import { emailIsScheduled, isBlocked, isFollowUp, isOpen } from './order.ts';
import { keepOpen } from './person.ts';
import { polish, undoPolish } from './polish.ts';
import { askWhen, emailSchedulePanel } from './scheduling.ts';
import { emailStatus, replyProtectionLabel } from './status.ts';
import { relativeDay } from './times.ts';

/** Longer texts are collapsed once the e-mail is finished. */
const LONG = 140;

/**
 * The text in a row that is not current. A click on it starts editing. For an e-mail that was sent, shows the
 * text that was sent.
 */
export function textInShort(email: EmailQueueItem, mayEdit: boolean) {
  // While the e-mail can be edited, its unsaved text is shown; otherwise the stored text, so that
  // a leftover edit cannot pass for what was sent.
  const { subject, bodyText } = mayEdit ? textOf(email) : email;
  return html`<div class="draft">
    <header><b class="cut subject">${subject}</b><span class="mark">${mayEdit ? mark(email) : emailStatus(email)}</span></header>
    <p class="text">${bodyText}</p>
    ${notes(email, false)}
  </div>`;
}

/** Marks unsaved text when the user has moved to another row. */
const mark = (email: EmailQueueItem) =>
  isEdited(email)
    ? html`<span class="status waiting">Unsaved edit</span> · ${emailStatus(email)}`
    : emailStatus(email);

/**
 * Shows the current row when it can no longer be edited. Nothing here depends on unsaved edits;
 * only the expanded state comes from the UI state, so it survives a new drawing.
 */
export function finishedText(email: EmailQueueItem) {
  const { id, subject, bodyText, footerText } = email;
  const { isExpanded = false } = uiStateOf(id);
  return html`<div class="draft">
    <header><b class="cut subject" data-tip=${subject}>${subject}</b><span class="mark">${emailStatus(email)}</span></header>
    ${earlier(email)}
    <p class="text ${isExpanded ? 'whole' : ''}">${[bodyText, footerText].filter(Boolean).join('\n')}</p>
    ${
      bodyText.length > LONG
        ? html`<button class="link" @click=${() => setUiState(id, { isExpanded: !isExpanded })}>${isExpanded ? 'Show less' : 'Show full email'}</button>`
        : nothing
    }
    ${notes(email, true)}
  </div>`;
}

/**
 * The fields are filled from textOf, and each input event goes to typeInto, so drawing the row
 * again while the user types puts back the latest text. Below the fields stands either the panel
 * for picking a time or the buttons, not both.
 */
export function editableText(email: EmailQueueItem) {
  const { id, footerText, status } = email;
  const { subject, bodyText } = textOf(email);
  const { work } = uiStateOf(id);
  // Only polishing makes the fields read-only. Other work, such as scheduling, disables buttons
  // but leaves the text editable.
  const isBusy = work === 'polishing';
  // Each event passes on just the field that changed. The cast also serves the textarea, since
  // only `value` is read.
  const type = (name: 'subject' | 'bodyText') => (event: Event) =>
    typeInto(id, { [name]: (event.target as HTMLInputElement).value });
  // Puts the footer on one line: "Ann", an empty line and "Unsubscribe" become "Ann ·
  // Unsubscribe". A footer of nothing but white space becomes an empty string, and its paragraph
  // is left out.
  const footer = footerText.trim().split('\n').filter(Boolean).join(' · ');
  return html`<div class="draft">
    ${
      status === 'pending_review' && !isFollowUp(email)
        ? nothing
        : html`<header>${earlier(email)}<span class="mark">${isHeld(email) ? `${HELD} · ` : nothing}${emailStatus(email)}</span></header>`
    }
    ${notes(email, true)}
    <input
      class="input subject"
      aria-label="Subject"
      spellcheck="false"
      ?readonly=${isBusy}
      .value=${subject}
      @input=${type('subject')}
    />
    <textarea class="input body" aria-label="Text" ?readonly=${isBusy} .value=${bodyText} @input=${type('bodyText')}></textarea>
    ${
      footer
        ? html`<p class="mail-footer"><span class="cut" data-tip=${footerText.trim()}>${footer}</span><span
            class="badge"
            data-tip="Signature + required unsubscribe footer — added automatically to every email"
          >added to every email</span></p>`
        : nothing
    }
    ${emailSchedulePanel(email) ?? buttons(email)}
    ${underButtons(email)}
  </div>`;
}

/** The earlier e-mail to which a follow-up belongs. */
function earlier({ id, parentSubject, parentBody, parentSentAt, sequenceStep }: EmailQueueItem) {
  // The first e-mail of a sequence has no predecessor. A follow-up whose earlier subject is
  // unknown shows nothing either.
  if (sequenceStep === 0 || !parentSubject) return nothing;
  const when = parentSentAt ? `sent ${relativeDay(parentSentAt)}` : 'earlier email';
  // `sequenceStep` counts from 0, so it equals the number of the earlier e-mail when counting from
  // 1: the third e-mail has the value 2, and its predecessor is "Step 2". The open state is kept
  // outside the element, so it outlasts a new drawing.
  return html`<details
    class="last-mail"
    ?open=${uiStateOf(id).showsEarlier}
    @toggle=${(event: Event) => keepOpen(id, 'showsEarlier', event)}
  >
    <summary>Step ${sequenceStep} · ${when} · ${parentSubject}</summary>
    <p>${parentBody}</p>
  </details>`;
}

/**
 * Used in two places: in the header of the current row while it can be edited, and as a note in
 * the other rows.
 */
const HELD = 'Waits until you have saved your edit';
const isHeld = (email: EmailQueueItem) => emailIsScheduled(email) && isEdited(email);

/**
 * `isCurrent` is false only for the shortened text, which therefore gets the protection's reason
 * but no buttons. The protection and the error of a failed e-mail can appear together, while the
 * last part shows at most one note: an unsaved edit comes before the reason for waiting.
 */
function notes(email: EmailQueueItem, isCurrent: boolean) {
  const { id, status, error, replyProtection } = email;
  return html`${
    replyProtection
      ? html`<div class="note protection">${replyProtectionLabel(replyProtection)}${
          isCurrent && !isListed(replyProtection.kind)
            ? html`<span class="buttons">
                ${
                  isHold(replyProtection.kind)
                    ? html`<button class="button small" @click=${() => releaseHold(id)}>Reviewed: resume</button>`
                    : nothing
                }
                <button class="button small quiet" @click=${() => markReplied(id, true)}>Wants no more email</button>
              </span>`
            : nothing
        }</div>`
      : nothing
  }${status === 'failed' && error ? html`<p class="note bad">✕ ${error}</p>` : nothing}${
    // A held-back e-mail is sent once nothing prevents it. These notes are not shown on the current row,
    // where they would move the text while the user is typing.
    isHeld(email) && !isCurrent
      ? html`<p class="note">${HELD}.</p>`
      : isOpen(email) && error && !replyProtection
        ? html`<p class="note">${email.scheduledAt || email.askedAt ? 'Waits' : 'Not sent'}: ${error}</p>`
        : nothing
  }`;
}

/**
 * While any work runs on the e-mail, the actions are disabled, including the entries of the polish
 * menu. "Use as reference" is the exception and depends only on whether the e-mail already is one.
 * Reply protection blocks just the send button, so the e-mail can still be skipped or scheduled.
 */
function buttons(email: EmailQueueItem) {
  const { id, status } = email;
  const { work, beforePolish, isReference = false } = uiStateOf(id);
  const disabled = work !== undefined;
  const isScheduled = emailIsScheduled(email);
  const blocked = isBlocked(email);
  // `run` receives only the id, so markReplied is called here without the second argument that
  // "Wants no more email" passes. Without a tip, `nothing` makes lit leave out the attribute.
  const button = (label: string, run: (id: string) => unknown, look = '', tip?: string) => html`<button
    class="button small ${look}"
    ?disabled=${disabled}
    data-tip=${tip ?? nothing}
    @click=${() => run(id)}
  >${label}</button>`;
  // The left group works on the text and the sequence, the right group decides what happens to the
  // e-mail. The classes `when` and `primary` are more than looks: closing the schedule panel and
  // the keyboard shortcut find their buttons by them. Exactly one button has the class `when` in
  // either branch.
  return html`<footer>
    <span class="buttons tools">
      ${menuButton(`polish-${id}`, {
        content: html`${icon('sparkle')}${work === 'polishing' ? 'Polishing…' : 'Polish'}`,
        id: `polish-${id}`,
        look: `button small quiet ${work === 'polishing' ? 'busy' : ''}`,
        fromLeft: true,
        items: () => [
          { label: 'Fix grammar & typos', disabled, run: () => polish(id, 'grammar') },
          { label: 'Make it concise', disabled, run: () => polish(id, 'concise') },
        ],
      })}
      ${beforePolish === undefined ? nothing : button('↩ Undo', undoPolish, 'quiet')}
      <button
        class="button small quiet"
        ?disabled=${isReference}
        data-tip="Future drafts will imitate this email's voice and style (the 2 newest references are used)"
        @click=${() => useAsReference(id)}
      >${isReference ? '★ Saved as reference' : '☆ Use as reference'}</button>
      ${isFollowUp(email) ? button('✓ They replied', markReplied, 'quiet', 'Manually confirm a reply and stop follow-ups') : nothing}
    </span>
    <span class="buttons">
      ${
        isScheduled
          ? html`${button('Cancel schedule', cancelSchedule, 'quiet', 'Unschedule — the draft goes back to your review pile')}
            ${button('Reschedule', askWhen, 'when')}`
          : html`${button('Skip', skip, 'quiet')}
            ${button('Schedule', askWhen, 'when', "Approve this draft and pick a send time — defaults to the prospect's late morning when we can tell their timezone")}
            ${status === 'approved' ? button('Unapprove', unapprove) : button('Approve', approve)}`
      }
      <button
        class="button small primary"
        ?disabled=${disabled || blocked}
        aria-busy=${work === 'deciding'}
        data-tip=${blocked ? 'Resolve reply protection before sending' : nothing}
        @click=${() => sendNow(id)}
      >${status === 'failed' ? 'Retry send' : 'Send now'}<kbd aria-hidden="true">${COMMAND_KEY}</kbd><kbd aria-hidden="true">↵</kbd></button>
    </span>
  </footer>`;
}

/** What happens after the e-mail is sent, and whether the agent learns from an edit. */
function underButtons(email: EmailQueueItem) {
  const { id, agentId, totalSteps, nextWaitDays: days } = email;
  // The agent's default applies only until the user has used the switch. After that the stored
  // value counts, even if it is false.
  const { teach = teachesByDefault(agentId), work } = uiStateOf(id);
  // The hint needs a first e-mail with a known wait before the next step. With 3 steps and 2 days
  // it announces a follow-up in 2 days; with a single step it is left out. A wait of 0 days still
  // counts, since only null means that there is none.
  const isFirst = !isFollowUp(email) && totalSteps > 1 && days !== null;
  // A follow-up without unsaved changes has neither a hint nor anything to save, so the whole
  // block is left out.
  if (!isFirst && !isEdited(email)) return nothing;
  return html`<div class="under-buttons">
    <p>${
      isFirst
        ? html`<b>First touch.</b> If sent, a follow-up drafts in ${several(days, 'day')} — it waits for your review too.`
        : nothing
    }</p>
    ${
      isEdited(email)
        ? html`${teachToggle(teach, (now) => setUiState(id, { teach: now }))}
          ${workButton({ label: 'Save edit', look: 'small', disabled: work !== undefined, run: () => saveEdit(id) })}`
        : nothing
    }
  </div>`;
}

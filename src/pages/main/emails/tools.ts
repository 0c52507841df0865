// The tools above the list: actions for all e-mails, the progress of the sequences, and the filter.

import { html, nothing } from 'lit-html';
import { type EmailQueuePart, type ListedEmailAccount, several } from '../../../shared/shared.ts';
import { region, tabs, workButton } from '../../kit/kit.ts';
import { inboxStatusLabel, isProtected, openMailboxes } from '../mailboxes/mailboxes.ts';
import { approveAll, clearFailed, findProspects, sendApproved, unseenDrafts } from './bulk.ts';
import { book, countOf, emailsChanged, looksForPeople, queueCounts, showPart } from './known-emails.ts';
import { isSendingHere } from './send-state.ts';
import { sendingMailbox } from './sending-mailbox.ts';
import { relativeDay } from './times.ts';
import { view } from './view.ts';

/**
 * The buttons for the open campaign. The progress of sending is shown below the title. Drafts are only approved
 * together where the list holds all of them.
 */
export const emailTools = region((showsDrafts: boolean) => {
  const { approved, pending, failed } = queueCounts();
  const seen = pending - unseenDrafts().length;
  const isSending = isSendingHere();
  return html`<span class="email-tools">
    ${
      failed > 0
        ? html`<button class="button quiet" @click=${clearFailed}>Clear failed (${failed})</button>`
        : nothing
    }
    ${looksForPeople() ? workButton({ label: 'Find prospects', run: findProspects }) : nothing}
    ${
      showsDrafts && book.filter === 'all' && seen > 0 && !isSending
        ? html`<button class="button" @click=${approveAll}>Approve all (${seen})</button>`
        : nothing
    }
    ${
      approved + pending > 0 && !isSending
        ? html`<button
            class="button"
            ?disabled=${approved === 0}
            data-tip=${approved === 0 ? 'Approve drafts to send them' : nothing}
            @click=${sendApproved}
          >${approved > 0 ? `Send ${approved} approved` : 'Send approved'}</button>`
        : nothing
    }
  </span>`;
});

/** The filter, and the number of people who wait for their next e-mail. */
export const emailBar = region(() => {
  const show = (part: EmailQueuePart) => {
    view.isInUse = false;
    showPart(part);
  };
  const choice =
    countOf('all') + countOf('planned') > 0
      ? tabs<EmailQueuePart>({
          label: 'Which drafts to show',
          look: 'segments',
          selected: book.filter,
          select: show,
          tabs: [
            { key: 'all', label: 'To review', count: countOf('all') },
            { key: 'new', label: 'New prospects', count: countOf('new') },
            { key: 'followup', label: 'Follow-ups', count: countOf('followup') },
            { key: 'planned', label: 'Planned', count: countOf('planned') },
          ],
        })
      : nothing;
  return html`<div class="email-bar">${choice}${newOnes()}${sequenceLine(countOf('followup'))}</div>`;
});

/**
 * New drafts would move what the user is about to click. They only appear when the user clicks this button or
 * stops using the list.
 */
function newOnes() {
  const { length } = view.heldBack;
  if (length === 0) return nothing;
  const show = () => {
    Object.assign(view, { scope: '', isInUse: true });
    emailsChanged(null);
  };
  return html`<button class="button small" @click=${show}>${several(length, 'new draft')}</button>`;
}

function sequenceLine(followUps: number) {
  const { inSequence = 0, nextDue = null } = book.sequence ?? {};
  if (inSequence === 0 && followUps === 0) return nothing;
  return html`<p><b>${inSequence}</b> ${inSequence === 1 ? 'person' : 'people'} in active sequences${
    followUps > 0
      ? html` · <b>${followUps}</b> follow-up${followUps === 1 ? '' : 's'} awaiting review`
      : nothing
  }${nextDue ? ` · next follow-up due ${relativeDay(nextDue)} (drafts on the first run after)` : nothing}</p>`;
}

/** Approved e-mails above today's limit are not sent automatically tomorrow. */
function spentDay({ remainingToday, unplannedToday, effectiveCap }: ListedEmailAccount) {
  const { approved } = queueCounts();
  if (unplannedToday > 0 || approved === 0) return nothing;
  const wait = approved === 1 ? '1 waits' : `${approved} wait`;
  return html`<div class="banner inbox-notice">
    <p><b>Today's ${effectiveCap} are sent${remainingToday > 0 ? ' or planned' : ''}, ${wait} for you.</b> Send them again tomorrow, or give each a time.</p>
  </div>`;
}

/** Follow-ups have to wait until the inbox can be checked for replies. */
export const inboxNotice = region(() => {
  const account = sendingMailbox();
  if (!account) return nothing;
  if (isProtected(account)) return spentDay(account);
  const why =
    account.inbox_error || 'Connect and check this inbox before sending scheduled outreach or follow-ups.';
  return html`<div class="banner waiting inbox-notice">
    <p><b>${inboxStatusLabel(account)}.</b> ${why}</p>
    <button class="button small" @click=${openMailboxes}>Sending accounts</button>
  </div>`;
});

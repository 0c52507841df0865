// A message in the queue: the recipient, the reason, the text, and its buttons.

import { html } from 'lit-html';
import { asSentence, type OutreachMessage } from '../../../shared/shared.ts';
import { icon, type MenuItem } from '../../kit/kit.ts';
import type { QueueButton, QueueNote, QueueRow } from '../queue/queue.ts';
import { approve, copyDraft, markSent, openDm, openProfile, sendNow, skip, unapprove } from './decisions.ts';
import { editMessage } from './edit.ts';
import { sending } from './known-messages.ts';
import { canBeListed, neverContact } from './never-contact.ts';
import { isOpen } from './order.ts';
import { addressOf, alsoWritten } from './people.ts';
import { person } from './person.ts';
import { statusMark } from './status.ts';

const WARNING_CHARS = 160;

/**
 * Built anew from the message and the shared `sending` state on each draw. The buttons pass on
 * only the id, not the message object that was drawn.
 */
export function messageRow(message: OutreachMessage, isCurrent: boolean): QueueRow {
  const { id, agentId, handle, displayName, createdAt, sentAt, status, draft, finalSentText } = message;
  const address = addressOf(message);
  // Without a separate display name, the address becomes the heading and `place` stays empty, so
  // the same text is not shown twice.
  const isNamed = displayName !== '' && displayName !== handle;
  // The message being sent right now is still open by status, but it must not be changed any more.
  // It loses its buttons and menu, while one that only waits in the send queue keeps some of them.
  const isUndecided = isOpen(message) && sending.current !== id;
  return {
    agentId,
    about: isNamed ? displayName : address,
    place: isNamed ? address : undefined,
    at: Date.parse(sentAt ?? createdAt) || 0,
    context: person(message, isCurrent),
    text: (status === 'sent' && finalSentText) || draft,
    mark: statusMark(message),
    notes: notesOf(message, isUndecided, isCurrent),
    link: html`<button class="link" @click=${() => openProfile(id)}>Profile ${icon('external')}</button>`,
    buttons: isUndecided ? buttonsOf(message) : [],
    more: isUndecided ? () => menuOf(message) : undefined,
    isSettled: !isOpen(message),
  };
}

/**
 * Called only for undecided messages, so `status` is either pending or approved here.
 */
function buttonsOf({ id, status, actionType }: OutreachMessage): QueueButton[] {
  const always: QueueButton[] = [
    { label: 'Skip', key: 'X', quiet: true, run: () => skip(id) },
    { label: 'Edit', key: 'E', run: () => editMessage(id) },
  ];
  // A waiting message can still be skipped or edited, but offering to send or approve it again
  // would make no sense while its turn is coming.
  if (sending.queued.has(id)) return always;
  const send: QueueButton = {
    label: actionType === 'dm_reply' ? 'Send reply now' : 'Send now',
    careful: true,
    run: () => sendNow(id),
  };
  // "Approve" is the last button, and "Unapprove" then replaces it. So clicking twice never sends anything.
  const last: QueueButton =
    status === 'approved'
      ? { label: 'Unapprove', key: 'U', quiet: true, run: () => unapprove(id) }
      : { label: 'Approve', run: () => approve(id) };
  return [...always, send, last];
}

/**
 * Runs when the menu's items are asked for, not when the row is drawn. The last entry and its
 * dividing line appear together, and only on sites for which `listFor` knows a list.
 */
function menuOf(message: OutreachMessage): (MenuItem | 'line')[] {
  const { id } = message;
  const never: MenuItem = {
    label: 'Never contact',
    icon: 'hand',
    danger: true,
    run: () => neverContact(id),
  };
  return [
    { label: 'Copy', icon: 'copy', run: () => copyDraft(id) },
    { label: 'Open DM →', icon: 'send', run: () => openDm(id) },
    { label: 'Mark as sent', icon: 'check', run: () => markSent(id) },
    ...(canBeListed(message) ? (['line', never] as const) : []),
  ];
}

/**
 * The order of the checks decides which explanation wins. Skipped messages, and the one being
 * sent, get no notes. A sent one shows at most its last error.
 */
function notesOf(message: OutreachMessage, isUndecided: boolean, isCurrent: boolean): QueueNote[] {
  const { status, lastError, followState, relationship, crossAgentWarning } = message;
  // The message was sent, but did not appear on the site.
  if (status === 'sent') return lastError ? [{ text: lastError }] : [];
  if (!isUndecided) return [];
  // Put first and kept in each case below, because the warning matters whether the message waits,
  // failed or is still a draft.
  const notes: QueueNote[] = crossAgentWarning ? [contactedBefore(message, isCurrent)] : [];
  // Tested before the other reasons: in the send queue an error is only a delay, so it reads
  // "Waits:" and not "Not sent:".
  if (sending.queued.has(message.id)) {
    if (!lastError) return notes;
    return [...notes, { text: `Waits: ${asSentence(lastError)} It is tried again by itself.` }];
  }
  // Waiting for a follow-back hides `lastError`, so that the row gives one reason and not two.
  if (followState === 'waiting') {
    const { reason, next_check: next } = relationship ?? {};
    const why = reason || 'Follow and messaging access need verification.';
    // `next` is in milliseconds, like `Date.now()`. A time that has passed shows as "soon".
    // Without a time, `check` is falsy and the reason stands alone.
    const check = next && `Next check: ${next > Date.now() ? new Date(next).toLocaleString() : 'soon'}`;
    notes.push({ text: check ? `${asSentence(why)} ${check}` : why });
  } else if (lastError) {
    notes.push({ text: `Not sent: ${lastError}`, tone: 'bad' });
  }
  return notes;
}

/** A warning that two of the user's agents would write to the same person. */
function contactedBefore({ id, crossAgentWarning }: OutreachMessage, isCurrent: boolean): QueueNote {
  const { agentName, sentAt, text = '' } = crossAgentWarning ?? {};
  // A missing date becomes an empty string, which parses to NaN. The sentence then leaves the date
  // out instead of showing "Invalid Date".
  const at = Date.parse(sentAt ?? '');
  const when = Number.isNaN(at) ? '' : ` on ${new Date(at).toLocaleDateString()}`;
  // If the other agent's message is still open, `alsoWritten` supplies the words. For any other
  // status, or none, the text says that the person was already messaged.
  const what = alsoWritten(crossAgentWarning ?? {}) ?? `already messaged this person${when}`;
  // A quoted text is cut to 160 characters; without one, a full stop ends the sentence. The
  // choices appear only on the current row.
  return {
    tone: 'waiting',
    text: html`${icon('warn')} <b>${agentName || 'Another agent'}</b> ${what}${
      text ? html`: <q>${text.slice(0, WARNING_CHARS)}</q>` : '.'
    }`,
    action: isCurrent
      ? html`<span class="choices">
          <button class="link" @click=${() => openDm(id)}>Still send</button>
          <button class="link" @click=${() => editMessage(id)}>Edit & send</button>
          <button class="link" @click=${() => skip(id)}>Skip</button>
        </span>`
      : undefined,
  };
}

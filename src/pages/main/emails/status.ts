// Describes the state of an e-mail in a few words, and what prevents it from being sent.

import { html } from 'lit-html';
import { type EmailQueueItem, protectionFacts, type ReplyProtection } from '../../../shared/shared.ts';
import { emailIsScheduled } from './order.ts';
import { emailSendState, secondsLeft } from './send-state.ts';
import { momentText } from './times.ts';

/**
 * A status without an entry, such as `pending_review`, is shown as "Pending" by emailStatus. A
 * missing tone becomes an empty class.
 */
const STATUS: Partial<Record<EmailQueueItem['status'], [text: string, tone?: 'bad' | 'good']>> = {
  sent: ['Sent', 'good'],
  sending: ['Sending…'],
  skipped: ['Skipped'],
  cancelled: ['Cancelled'],
  failed: ['Failed', 'bad'],
  approved: ['Ready to send'],
};

/**
 * The order of the checks matters: the live state of sending comes before the stored status.
 * During a pause the next e-mail is both in `queued` and in `waiting`, so `waiting` has to be
 * checked first, or the countdown would never appear.
 */
export function emailStatus(email: EmailQueueItem) {
  const { id, status, scheduledAt, askedAt } = email;
  const { current, waiting, queued } = emailSendState;
  if (current === id || status === 'sending') return live('Sending…');
  if (waiting === id) return live(html`Next send in ${secondsLeft()}s…`);
  // An approved e-mail without `askedAt` does not count as queued. Unless it is scheduled, it ends
  // up as "Ready to send".
  if (queued.has(id) || (status === 'approved' && askedAt))
    return html`<span class="status">In send queue</span>`;
  if (emailIsScheduled(email)) {
    return html`<span class="status">Scheduled · ${momentText(scheduledAt ?? '')}</span>`;
  }
  const [text, tone = ''] = STATUS[status] ?? ['Pending'];
  return html`<span class="status ${tone}">${text}</span>`;
}

const live = (text: unknown) => html`<span class="status"><i class="dot good live"></i>${text}</span>`;

/**
 * The end of the protection is optional and is left out when `until_at` is empty.
 */
export function replyProtectionLabel({ kind, reason, updated_at: since, until_at: until }: ReplyProtection) {
  return html`<b>${protectionFacts(kind).label}</b> ${reason}
    <small>${momentText(since)}${until ? ` · Until ${momentText(until)}` : ''}</small>`;
}

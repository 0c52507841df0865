// Decides whether an e-mail may be sent now, from what is known of its recipient and from how recently the
// inbox was read.

import { type EmailAccount, stopsStep } from '../../shared/shared.ts';
import type { AddressedEmail, EmailStore } from '../store/store.ts';

/** A refused e-mail has not failed: it stays as it is. */
export type SendCheck =
  | { ok: true }
  | {
      ok: false;
      protectionBlocked: true;
      error: string;
      /** The only reason is that an inbox cannot be read at the moment. */
      isInboxAway?: true;
    };

export type CheckedEmail = Pick<
  AddressedEmail,
  'email' | 'campaign_id' | 'sequence_step' | 'scheduled_at' | 'parent_message_id'
>;

/** How long a sync of the inbox counts as recent. */
export const MAX_SYNC_AGE_MS = 120_000;

/**
 * Whether the inbox was read recently enough to know of an answer. The last sync also counts while the next
 * one is running.
 */
export function isInboxRead(
  { inbox_status: status, inbox_last_sync: lastSync }: Pick<EmailAccount, 'inbox_status' | 'inbox_last_sync'>,
  now = Date.now(),
): boolean {
  const age = now - Date.parse(lastSync ?? '');
  return (status === 'ready' || status === 'syncing') && age <= MAX_SYNC_AGE_MS;
}

export function checkSend(
  store: Pick<EmailStore, 'getAccount' | 'replyProtection' | 'answeredAt'>,
  message: CheckedEmail,
  accountId: string,
): SendCheck {
  const refuse = (error: string) => ({ ok: false, protectionBlocked: true, error }) as const;
  const account = store.getAccount(accountId);
  const protection = store.replyProtection(message.email, message.campaign_id);
  const isFollowUp = message.sequence_step > 0;
  if (!account) return refuse('Sending account is unavailable.');
  if (protection && stopsStep(protection.kind, message.sequence_step)) return refuse(protection.reason);
  if (!account.inbox_enabled) {
    return isFollowUp || message.scheduled_at || account.auth_type === 'google'
      ? refuse(CONNECT_INBOX)
      : { ok: true };
  }
  if (!isInboxRead(account)) return { ...refuse(account.inbox_error || CHECKING), isInboxAway: true };
  // The mailbox may have had another address when the previous e-mail was sent. Answers go to that address.
  const answered = store.answeredAt(message.parent_message_id);
  if (!answered || isInboxRead(answered)) return { ok: true };
  return {
    ...refuse(`${answered.from_email}: ${answered.inbox_error || CHECKING}`),
    isInboxAway: true,
  };
}

export const CONNECT_INBOX = 'Connect the inbox before sending scheduled outreach or follow-ups.';
const CHECKING = 'Checking missed replies. Sending waits for a successful inbox sync.';

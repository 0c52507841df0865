// Decides whether an e-mail may be sent now, from what is known of its recipient and from how recently the
// inbox was read.

import { type EmailAccount, type ReplyProtection, stopsStep } from '../../shared/shared.ts';
import type { AddressedEmail, StoredEmailAccount } from '../store/store.ts';

/** A refused e-mail has not failed: it stays as it is. */
export type SendCheck = { ok: true } | { ok: false; protectionBlocked: true; error: string };

export type CheckedEmail = Pick<AddressedEmail, 'email' | 'campaign_id' | 'sequence_step' | 'scheduled_at'>;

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

export function eligibility(
  message: Pick<CheckedEmail, 'sequence_step' | 'scheduled_at'>,
  account: StoredEmailAccount | null,
  protection: ReplyProtection | null,
  now = Date.now(),
): SendCheck {
  const refuse = (error: string): SendCheck => ({ ok: false, protectionBlocked: true, error });
  const isFollowUp = message.sequence_step > 0;
  if (!account) return refuse('Sending account is unavailable.');
  if (protection && stopsStep(protection.kind, message.sequence_step)) return refuse(protection.reason);
  if (!account.inbox_enabled) {
    return isFollowUp || message.scheduled_at || account.auth_type === 'google'
      ? refuse('Connect the inbox before sending scheduled outreach or follow-ups.')
      : { ok: true };
  }
  if (isInboxRead(account, now)) return { ok: true };
  return refuse(account.inbox_error || 'Checking missed replies. Sending waits for a successful inbox sync.');
}

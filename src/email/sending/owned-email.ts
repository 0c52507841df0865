import type { AddressedEmail, EmailStore } from '../store/store.ts';

/** Requests also contain the agent's id, so that a mix-up between drafts is noticed. */
export function ownedEmailMessage(
  db: Pick<EmailStore, 'getMessage'>,
  agentId: string,
  messageId: string,
): { ok: true; msg: AddressedEmail } | { ok: false; error: string } {
  const msg = db.getMessage(messageId);
  if (!msg) return { ok: false, error: 'Draft not found' };
  if (msg.agent_id !== agentId) return { ok: false, error: 'Draft does not belong to this agent' };
  return { ok: true, msg };
}

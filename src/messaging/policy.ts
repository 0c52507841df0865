// Whether a message may be sent at all, decided at its turn from what is stored then: much can happen between
// the user's approval and the key that sends.

import { isSuppressed, isXSuppressed, type StoredMessage } from '../outreach/outreach.ts';

export type Decision = { allowed: true } | { allowed: false; reason: string };

export interface DecisionOptions {
  /** Only a message that is approved at this moment may go. */
  requireApproval?: boolean;
  /** The do-not-contact lists, read afresh. */
  xSuppression?: unknown;
  linkedinSuppression?: unknown;
}

type Asked = Pick<StoredMessage, 'handle' | 'status'> & { platform?: string | null };

export function queuedDraftDecision(
  message: Asked | null | undefined,
  { requireApproval = false, xSuppression, linkedinSuppression }: DecisionOptions = {},
): Decision {
  const refused = (reason: string) => ({ allowed: false as const, reason });
  if (!message) return refused('Draft not found');
  const { handle, status } = message;
  const platform = message.platform || 'twitter-dm';
  if (platform === 'twitter-dm' && isXSuppressed(handle, xSuppression)) {
    return refused('On your X do-not-contact list');
  }
  if (platform === 'linkedin-outreach' && isSuppressed(handle, linkedinSuppression)) {
    return refused('On your LinkedIn do-not-contact list');
  }
  if (requireApproval && status !== 'approved') {
    return refused('Draft changed after approval. Review and approve it again.');
  }
  if (status !== 'pending_review' && status !== 'approved') return refused(`Draft is already ${status}`);
  return { allowed: true };
}

// Decides whether a message may be sent. Asked when its turn comes, from the current data, since a lot can
// change after the user's approval.

import { isSuppressed, isXSuppressed, type StoredMessage } from '../outreach/outreach.ts';

export type Decision = { allowed: true } | { allowed: false; reason: string };

export interface DecisionOptions {
  /** Requires that the message is approved at this moment. */
  requireApproval?: boolean;
  /** The user opens the message to send it by hand, and reads the reason as a whole sentence. */
  isByHand?: boolean;
  /** The current do-not-contact lists. */
  xSuppression?: unknown;
  linkedinSuppression?: unknown;
}

type Asked = Pick<StoredMessage, 'handle' | 'status'> & { platform?: string | null };

export function queuedDraftDecision(
  message: Asked | null | undefined,
  { requireApproval = false, isByHand = false, xSuppression, linkedinSuppression }: DecisionOptions = {},
): Decision {
  const refused = (reason: string) => ({ allowed: false as const, reason });
  const listed = (site: string) =>
    refused(`${isByHand ? 'This person is on' : 'On'} your ${site} do-not-contact list`);
  if (!message) return refused('Draft not found');
  const { handle, status } = message;
  const platform = message.platform || 'twitter-dm';
  if (platform === 'twitter-dm' && isXSuppressed(handle, xSuppression)) {
    return listed('X');
  }
  if (platform === 'linkedin-outreach' && isSuppressed(handle, linkedinSuppression)) {
    return listed('LinkedIn');
  }
  if (requireApproval && status !== 'approved') {
    return refused('Draft changed after approval. Review and approve it again.');
  }
  if (status !== 'pending_review' && status !== 'approved') return refused(`Draft is already ${status}`);
  return { allowed: true };
}

// Decides which e-mails the list shows, and in which order. Pure functions.

import { type EmailQueueItem, type EmailQueuePart, stopsStep } from '../../../shared/shared.ts';

/** Approved, with a planned time. */
export function emailIsScheduled({
  status,
  scheduledAt,
}: Pick<EmailQueueItem, 'status' | 'scheduledAt'>): boolean {
  return status === 'approved' && Boolean(scheduledAt);
}

export function isFollowUp({ sequenceStep }: Pick<EmailQueueItem, 'sequenceStep'>): boolean {
  return sequenceStep > 0;
}

export function isOpen({ status }: Pick<EmailQueueItem, 'status'>): boolean {
  return status === 'pending_review' || status === 'approved';
}

const RANKS: Partial<Record<EmailQueueItem['status'], number>> = {
  pending_review: 0,
  approved: 1,
  sending: 2,
  failed: 3,
};

/** Sent and cancelled e-mails are listed under "Prospects" instead. */
function isIn(part: EmailQueuePart, item: EmailQueueItem): boolean {
  if (!(item.status in RANKS)) return false;
  if (emailIsScheduled(item)) return part === 'planned';
  return part === 'all' || part === (isFollowUp(item) ? 'followup' : 'new');
}

/** E-mails that wait for review come first, then the newest. The database uses the same order. */
export function inOrder(items: EmailQueueItem[], part: EmailQueuePart): EmailQueueItem[] {
  return items
    .filter((item) => isIn(part, item))
    .map((item) => ({ item, rank: RANKS[item.status] ?? 0 }))
    .sort((a, b) => a.rank - b.rank || compare(b.item.createdAt, a.item.createdAt))
    .map(({ item }) => item);
}

/**
 * The order while the user is working in the list. Existing e-mails keep their places, and some new ones are
 * added at the end. The others have to wait, since they would move what the user is about to click.
 */
export function heldOrder(shown: string[], wanted: string[]): string[] {
  const here = new Set(shown);
  const last = wanted.findLastIndex((id) => here.has(id));
  return [...shown.filter((id) => wanted.includes(id)), ...wanted.slice(last + 1)];
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

/** Whether this address must not get e-mails, for example because the person has answered. */
export function isBlocked(item: Pick<EmailQueueItem, 'replyProtection' | 'sequenceStep'>): boolean {
  const { replyProtection: protection, sequenceStep } = item;
  return protection !== null && stopsStep(protection.kind, sequenceStep);
}

// Which e-mails the list shows and in which order, and which of them can be approved or sent together. Values in,
// values out.

import type { EmailQueueItem } from '../../../shared/shared.ts';

export type EmailFilter = 'all' | 'new' | 'followup';

/** Signed off, with a time to go out by itself. */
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

function isFinished({ status }: Pick<EmailQueueItem, 'status'>): boolean {
  return status === 'sent' || status === 'skipped' || status === 'failed' || status === 'cancelled';
}

const RANKS: Record<string, number> = {
  pending_review: 0,
  approved: 1,
  sending: 3,
  failed: 4,
  sent: 5,
  cancelled: 6,
  skipped: 7,
};

const rankOf = (item: EmailQueueItem) => (emailIsScheduled(item) ? 2 : (RANKS[item.status] ?? 9));

/** What waits for the user first; among equals the newest. */
export function inOrder(items: EmailQueueItem[], filter: EmailFilter): EmailQueueItem[] {
  return items
    .filter((item) => filter === 'all' || isFollowUp(item) === (filter === 'followup'))
    .map((item) => ({ item, rank: rankOf(item) }))
    .sort((a, b) => a.rank - b.rank || compare(b.item.createdAt, a.item.createdAt))
    .map(({ item }) => item);
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

/** Scheduled ones go out at their own time, so nothing that is done to all concerns them. */
export function bulkCounts(items: EmailQueueItem[]) {
  const unscheduled = items.filter((item) => !emailIsScheduled(item));
  return {
    approved: unscheduled.filter(({ status }) => status === 'approved'),
    pending: unscheduled.filter(({ status }) => status === 'pending_review'),
    finished: items.filter(isFinished),
  };
}

export function openCounts(items: EmailQueueItem[]) {
  const open = items.filter(isOpen);
  const followUps = open.filter(isFollowUp).length;
  return { new: open.length - followUps, followUps };
}

/** Whether something on record forbids to write to this address. An answer stops follow-ups, not another first e-mail. */
export function isBlocked(item: Pick<EmailQueueItem, 'replyProtection' | 'sequenceStep'>): boolean {
  const { replyProtection: protection } = item;
  return protection !== null && (protection.kind !== 'replied' || isFollowUp(item));
}

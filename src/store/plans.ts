// Planned texts and runs start automatically when they are due. If a plan is damaged, we do not know what may
// have delayed it, so it waits until the user has checked it.

import type { ScheduledItem, ScheduledRun } from '../shared/shared.ts';

const TEXT = 'The plan of this text can no longer be read. Look at the text, and choose a time for it.';
const RUN = 'The time of this run can no longer be read. Choose another one.';

/** Returns the same item when nothing is wrong with its plan. */
export function textInShape(item: ScheduledItem): ScheduledItem {
  const { scheduledAt, status = 'pending', awaitsApproval = false } = item;
  const isKnown = ['pending', 'executing', 'failed'].includes(status) && typeof awaitsApproval === 'boolean';
  if (Number.isFinite(scheduledAt) && isKnown) return item;
  return {
    ...item,
    scheduledAt: timeIn(scheduledAt),
    status: 'failed',
    error: TEXT,
    awaitsApproval: awaitsApproval === true || undefined,
  };
}

export const runInShape = (run: ScheduledRun): ScheduledRun =>
  Number.isFinite(run.runAt) ? run : { ...run, runAt: timeIn(run.runAt), status: 'failed', error: RUN };

/** An item without a valid time is shown in today's calendar. */
const timeIn = (at: number) => (Number.isFinite(at) ? at : Date.now());

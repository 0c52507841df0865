// Planned texts and runs start by themselves when their time has come. Where a plan is spoilt, nobody knows
// any more what kept it back, so it waits until the user has looked.

import type { ScheduledItem, ScheduledRun } from '../shared/shared.ts';

const TEXT = 'The plan of this text can no longer be read. Look at the text, and choose a time for it.';
const RUN = 'The time of this run can no longer be read. Choose another one.';

/** Gives the same item when nothing is wrong with its plan. */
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

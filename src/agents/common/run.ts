// Shows the user a run's status from beginning to end.

import type { Work } from '../../engine/engine.ts';
import { reportBlocked, say } from './work.ts';

/** `reason` says why nothing is done now. `task` resolves to whether it was completed. */
export async function followRun(
  work: Pick<Work, 'emit'>,
  reason: string | undefined,
  task: () => Promise<boolean>,
): Promise<void> {
  const { emit } = work;
  emit('status', 'running');
  if (reason) {
    reportBlocked(work, reason);
    return emit('status', 'idle');
  }
  let isComplete = false;
  try {
    isComplete = await task();
  } finally {
    emit('status', 'idle');
    say(work, isComplete ? 'Cycle complete.' : 'Cycle ended early.');
  }
}

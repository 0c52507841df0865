// "Find people now": starts one run at the user's request.

import type { IpcResult } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { RunOptions } from './contract/run-options.ts';
import type { BusyReason, createQueue } from './queue.ts';

/** Messages for the user, since the queue silently refuses runs of a busy agent. */
const BUSY: Record<BusyReason, string> = {
  running: 'This agent is at work already. Search again when it has finished.',
  queued: 'This agent waits for its turn already. Search again after that.',
};

export interface SearchingServices {
  queue: Pick<ReturnType<typeof createQueue>, 'enqueueAgentRun' | 'busyReason' | 'state'>;
  isAtWork(): boolean;
  /** Automation waits until the user resumes it. */
  isPaused(): boolean;
}

/** Between 1 and `max`; `usual` when no number is given. */
export function peopleWanted(count: unknown, usual: number, max: number): number {
  return Math.min(Math.max(Math.round(Number(count)) || usual, 1), max);
}

/** Puts the run into the queue and returns at once. */
export function searchNow(
  { sendLog }: Pick<Host, 'sendLog'>,
  { queue, isAtWork, isPaused }: SearchingServices,
  agentId: string,
  options: RunOptions,
): IpcResult {
  // Checked here, since the queue would refuse the run without telling the user.
  if (isPaused()) return { ok: false, error: 'Runs are paused. Resume them, then search again.' };
  // If the agent is busy, the queue refuses the run and writes that to the log itself.
  const busy = queue.busyReason(agentId);
  if (!busy) {
    const { running, queued } = queue.state();
    const isFree = !running && queued === 0 && !isAtWork();
    const when = isFree ? 'starting now' : 'starts as soon as the current run finishes';
    sendLog({ level: 'info', msg: `Prospect search queued — ${when}.`, agentId });
  }
  void queue.enqueueAgentRun(agentId, { ...options, force: true, askedAt: Date.now() });
  return busy ? { ok: false, error: BUSY[busy] } : { ok: true };
}

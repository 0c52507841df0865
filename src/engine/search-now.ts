// "Find people now": one run of an agent that the user asked for and watches.

import type { IpcResult } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Engine } from './engine.ts';
import type { BusyReason } from './queue.ts';
import type { RunOptions } from './run-options.ts';

/** What the user asked for would be lost without a word. */
const BUSY: Record<BusyReason, string> = {
  running: 'This agent is at work already. Search again when it has finished.',
  queued: 'This agent waits for its turn already. Search again after that.',
};

export interface SearchingServices {
  engine: Pick<Engine, 'enqueueAgentRun' | 'isAtWork' | 'busyReason' | 'queue'>;
  /** Automation waits until the user resumes it. */
  isPaused(): boolean;
}

/** Puts the run into the queue and answers at once. */
export function searchNow(
  { sendLog }: Pick<Host, 'sendLog'>,
  { engine, isPaused }: SearchingServices,
  agentId: string,
  options: RunOptions,
): IpcResult {
  // The queue would refuse the run without a word.
  if (isPaused()) return { ok: false, error: 'Runs are paused. Resume them, then search again.' };
  // Who is at work or waits already is refused by the queue, which tells the log itself.
  const busy = engine.busyReason(agentId);
  if (!busy) {
    const { running, queued } = engine.queue();
    const isFree = !running && queued === 0 && !engine.isAtWork();
    const when = isFree ? 'starting now' : 'starts as soon as the current run finishes';
    sendLog({ level: 'info', msg: `Prospect search queued — ${when}.`, agentId });
  }
  void engine.enqueueAgentRun(agentId, { ...options, force: true });
  return busy ? { ok: false, error: BUSY[busy] } : { ok: true };
}

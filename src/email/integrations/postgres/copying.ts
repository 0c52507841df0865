// Starts the thread that copies, stores the progress that it reports, and ends it when the user no longer
// wants the copy.

import { Worker } from 'node:worker_threads';
import { messageOf } from '../../../shared/shared.ts';
import type { EmailStore } from '../../store/store.ts';
import type { CopyTask, Report } from './worker.ts';

export interface Copying {
  /** Never rejects. */
  ended: Promise<{ pushed: number; error?: string }>;
  /** Stops sending at once. `reason` becomes the error of the copy. */
  stop(reason: string): void;
}

/** Time for the thread to close its connection properly. */
const FAREWELL_MS = 5_000;

export function startCopying(
  db: Pick<EmailStore, 'setSyncMeta' | 'forgetSyncMeta'>,
  task: CopyTask,
  onProgress: (pushed: number) => void = () => {},
): Copying {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData: task });
  const { promise: ended, resolve } = Promise.withResolvers<{ pushed: number; error?: string }>();
  const fail = (error: string) => resolve({ pushed: 0, error });

  function keep(report: Report): void {
    if ('ended' in report) {
      resolve(report.ended);
      worker.unref();
      setTimeout(() => worker.terminate(), FAREWELL_MS).unref();
      return;
    }
    if ('forget' in report) report.forget.forEach(db.forgetSyncMeta);
    for (const [key, value] of Object.entries(report.cursors)) db.setSyncMeta(key, value);
    if ('forget' in report) worker.postMessage('forgotten');
    else onProgress(report.pushed);
  }

  worker.on('message', (report: Report) => {
    try {
      keep(report);
    } catch (error) {
      // The progress could not be stored, so every further copy would start from here again.
      fail(messageOf(error));
      void worker.terminate();
    }
  });
  worker.on('error', (error) => fail(messageOf(error)));
  worker.on('exit', () => fail('The copy has ended early.'));
  return {
    ended,
    stop(reason) {
      fail(reason);
      void worker.terminate();
    },
  };
}

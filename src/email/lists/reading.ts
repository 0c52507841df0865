// Reads the chosen files in a separate thread, so that a large or malicious file can neither block nor crash
// the application.

import { Worker } from 'node:worker_threads';
import type { ReadingTask, ReadingTasks } from './reading-worker.ts';

/** Enough for the slowest computer. A file that takes longer is malicious. */
const LONGEST_MS = 60_000;
const MAX_MEMORY_MB = 1024;
const LOOK_MS = 50;

export function readInWorker<Name extends keyof ReadingTasks>(
  name: Name,
  ...args: Parameters<ReadingTasks[Name]>
): ReturnType<ReadingTasks[Name]> {
  const workerData: ReadingTask = { name, args };
  const worker = new Worker(new URL('./reading-worker.ts', import.meta.url), {
    workerData,
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
  });
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const late = setTimeout(() => reject(new Error('The file takes too long to read.')), LONGEST_MS);
  // Unpacked files are stored outside the thread's heap, so the limit of the heap does not apply. The memory
  // of the whole process is watched instead.
  const before = process.memoryUsage.rss();
  const look = setInterval(() => {
    const isFull = process.memoryUsage.rss() - before > MAX_MEMORY_MB * 2 ** 20;
    if (isFull) reject(new Error('The file takes too much memory to read.'));
  }, LOOK_MS);
  worker.on('message', ({ value, error }) =>
    error === undefined ? resolve(value) : reject(new Error(error)),
  );
  worker.on('error', () => reject(new Error('The file could not be read.')));
  worker.on('exit', () => reject(new Error('The file could not be read.')));
  const answer = promise.finally(() => {
    clearTimeout(late);
    clearInterval(look);
    void worker.terminate();
  });
  return answer as ReturnType<ReadingTasks[Name]>;
}

// Reads files that the user picked in a thread of its own: a large or hostile one holds nobody up, and takes
// nothing down with it.

import { Worker } from 'node:worker_threads';
import type { ReadingTask, ReadingTasks } from './reading-worker.ts';

/** For the slowest computer; a file that takes longer was made to. */
const LONGEST_MS = 60_000;
const MOST_MEMORY_MB = 1024;
const LOOK_MS = 50;

export function readAside<Name extends keyof ReadingTasks>(
  name: Name,
  ...args: Parameters<ReadingTasks[Name]>
): ReturnType<ReadingTasks[Name]> {
  const workerData: ReadingTask = { name, args };
  const worker = new Worker(new URL('./reading-worker.ts', import.meta.url), {
    workerData,
    resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
  });
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const late = setTimeout(() => reject(new Error('The file takes too long to read.')), LONGEST_MS);
  // What a file is unpacked into lies beside the heap, where its limit does not hold.
  const before = process.memoryUsage.rss();
  const look = setInterval(() => {
    const isFull = process.memoryUsage.rss() - before > MOST_MEMORY_MB * 2 ** 20;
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

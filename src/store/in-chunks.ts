// Processes thousands of items without blocking: other work can run in between.

import { setImmediate as nextTask } from 'node:timers/promises';

const LONGEST_CHUNK_MS = 15;

export async function inChunks<T>(items: Iterable<T>, each: (item: T) => void): Promise<void> {
  let began = performance.now();
  for (const item of items) {
    each(item);
    if (performance.now() - began < LONGEST_CHUNK_MS) continue;
    await nextTask();
    began = performance.now();
  }
}

// Loaded before the application: records the longest time for which its main thread was blocked.

import { writeFileSync } from 'node:fs';

const STEP_MS = 10;
let longest = 0;

function watch() {
  let at = performance.now();
  let used = process.threadCpuUsage();
  setInterval(() => {
    const late = performance.now() - at - STEP_MS;
    const { user, system } = process.threadCpuUsage(used);
    // On a busy computer the thread also waits for a free processor. Only the time in which it worked counts.
    longest = Math.max(longest, Math.min(late, (user + system) / 1000));
    at = performance.now();
    used = process.threadCpuUsage();
  }, STEP_MS).unref();
}

// Loading the program itself is part of the start, which is measured as a whole.
setTimeout(watch, 1500).unref();
process.on('exit', () => writeFileSync(process.env.TARVO_BENCH_HELD, String(longest)));

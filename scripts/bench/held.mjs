// Loaded before the application: notes for how long its main thread was held at most.

import { writeFileSync } from 'node:fs';
import { monitorEventLoopDelay } from 'node:perf_hooks';

const delay = monitorEventLoopDelay({ resolution: 10 });
// Loading the program itself is part of the start, which is measured as a whole.
setTimeout(() => delay.enable(), 1500).unref();
process.on('exit', () => writeFileSync(process.env.TARVO_BENCH_HELD, String(delay.max / 1e6)));

// `npm run bench`: every benchmark, or only those named: `npm run bench -- outreach`.

import { run, runtime, setUp } from './setup.mjs';

setUp({ forTests: true });
const { buildPages } = await import('./pages.mjs');
await buildPages();
process.exit(run(runtime, ['scripts/bench/bench.ts', ...process.argv.slice(2)]).status ?? 1);

// `npm run sandbox`: the application with sample agents, against stand-ins of everything outside.

import { run, runtime, setUp } from './setup.mjs';

setUp();
const { buildPages } = await import('./pages.mjs');
await buildPages();
process.exit(run(runtime, ['scripts/sandbox/sandbox.ts']).status ?? 1);

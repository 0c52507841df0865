// `npm run sandbox`: the application with sample agents, against stand-ins of all outside services.

import { setUp } from './setup.mjs';

setUp();
const { runProgram } = await import('./program.mjs');
await runProgram('scripts/sandbox/sandbox.ts');

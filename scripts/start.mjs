// `npm start`: sets up what is missing, then starts the application.

import { setUp } from './setup.mjs';

setUp();
const { buildMain } = await import('./main.mjs');
const { runProgram } = await import('./program.mjs');
await runProgram(await buildMain(), process.argv.slice(2));

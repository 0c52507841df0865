// `npm start`: sets up what is missing, then starts the application.

import { setUp } from './setup.mjs';

setUp();
const { runProgram } = await import('./program.mjs');
await runProgram('src/shell/main.ts', process.argv.slice(2));

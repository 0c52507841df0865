// `npm start`: sets up what is missing, bundles the pages, starts the application.

import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { root, runtime, setUp } from './setup.mjs';

setUp();
const { buildPages } = await import('./pages.mjs');
await buildPages();

// Compiled code is kept, which halves the time until the window is there.
const env = { NODE_COMPILE_CACHE: join(root, 'build/compiled'), ...process.env };
const app = spawn(runtime, [join(root, 'src/shell/main.ts'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env,
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => app.kill(signal));
app.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 0)));

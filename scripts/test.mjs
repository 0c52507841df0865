// `npm test`: sets up what is missing, then checks and tests everything, or only the tests named:
// `npm test -- test/store`.

import { run, setUp } from './setup.mjs';

setUp({ forTests: true });
const { buildPages } = await import('./pages.mjs');
await buildPages();

const only = process.argv.slice(2);
const steps = [['vitest', ['run', ...only]]];
if (only.length === 0) steps.unshift(['biome', ['check', '.']], ['tsc', []]);
for (const [command, args] of steps) {
  const { status } = run(command, args, { shell: process.platform === 'win32' });
  if (status !== 0) process.exit(status ?? 1);
}

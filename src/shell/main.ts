// The entry point for `npm start`.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { loadEnvFile } from './env-file.ts';

const root = join(import.meta.dirname, '../..');
// The `.env` file takes precedence over the environment, so a second instance needs its own file.
const trouble = loadEnvFile(process.env.TARVO_ENV_FILE ?? join(root, '.env'));

// Imported only now, since modules may read the environment when they load.
const { start } = await import('./start.ts');
try {
  await start({
    appVersion: JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version,
    pagesDir: join(root, 'build/pages'),
    pauseAutomation: process.argv.includes('--pause-automation'),
    troubles: trouble ? [trouble] : [],
  });
} catch (error) {
  // On Windows, the console writes into a file by now, and the user would see nothing.
  process.stderr.write(`${(error as Error).message}\n`);
  process.exit(1);
}

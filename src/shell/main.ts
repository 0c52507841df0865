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
  console.error((error as Error).message);
  process.exit(1);
}

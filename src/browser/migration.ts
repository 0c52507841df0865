// Copies the logins, once, from the desktop Chrome that agents controlled in earlier versions.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type BackgroundBrowser, readCookies } from '../platform/platform.ts';
import type { Host } from '../store/store.ts';

export const EXTERNAL_PROFILE = 'browser-profile';

/** Copies the logins without loading any site. After a failure it is tried again at the next start. */
export async function migrateLogins(
  { store }: Host,
  browser: BackgroundBrowser,
  port: number,
): Promise<void> {
  if (store.getFlag('browserProfileMigrated')) return;
  const profileDir = join(store.dataDir, EXTERNAL_PROFILE);
  try {
    if (existsSync(profileDir)) {
      const key = ({ name, domain, path }: { name: string; domain: string; path?: string }) =>
        JSON.stringify([name, domain, path]);
      const known = new Set((await browser.cookies()).map(key));
      const missing = (await readCookies(profileDir, port)).filter((cookie) => !known.has(key(cookie)));
      if (missing.length > 0) await browser.setCookies(missing);
    }
    store.setFlag('browserProfileMigrated', true);
  } catch (error) {
    console.error(
      `[browser] The logins of the earlier browser were not taken over: ${(error as Error).message}`,
    );
  }
}

// Reads the cookies of another browser's profile.

import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CookieData } from 'puppeteer-core';
import { startProcess } from './process.ts';

const PARTS = ['Local State', 'Default/Cookies', 'Default/Network/Cookies'];

/**
 * Starts the browser hidden, with a copy of the profile, and loads nothing. If it ran without the keychain
 * that encrypted the cookies, it would delete them for ever.
 */
export async function readCookies(profileDir: string, port: number): Promise<CookieData[]> {
  const copy = mkdtempSync(join(tmpdir(), 'tarvo-profile-'));
  try {
    for (const part of PARTS.flatMap((name) => [name, `${name}-wal`, `${name}-journal`])) {
      const source = join(profileDir, part);
      if (existsSync(source)) cpSync(source, join(copy, part));
    }
    const process = await startProcess({ profileDir: copy, port, headless: true, systemKeychain: true });
    try {
      const browser = await process.connect();
      return await browser.cookies();
    } finally {
      await process.end();
    }
  } finally {
    rmSync(copy, { recursive: true, force: true });
  }
}

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { SecretBox } from '../../src/platform/platform.ts';
import { createStore } from '../../src/store/store.ts';

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-store-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  return folder;
}

/** A keychain whose encryption is easy to read. `key` is different for each computer. */
export function keychain(key = 'k1', available = true): SecretBox {
  return {
    available,
    seal: (text) => Buffer.from(`${key}:${text}`).toString('base64'),
    open(sealed) {
      const [owner, ...text] = Buffer.from(sealed, 'base64').toString().split(':');
      return available && owner === key ? text.join(':') : null;
    },
  };
}

/** A store in its own folder, with functions for reading its files as they are on disk. */
export function temporaryStore({ secrets = keychain(), userDataDir = temporaryFolder() } = {}) {
  const store = createStore({ userDataDir, secrets });
  const path = (name: string) => join(store.dataDir, name);
  return {
    store,
    userDataDir,
    path,
    text: (name: string) => readFileSync(path(name), 'utf8'),
    json: (name: string) => JSON.parse(readFileSync(path(name), 'utf8')),
    put: (name: string, content: unknown) =>
      writeFileSync(path(name), typeof content === 'string' ? content : JSON.stringify(content)),
  };
}

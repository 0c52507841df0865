// Stores the pictures that were recently sent to models, to explain their answers.

import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { DAY } from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';

const KEPT_MS = DAY;

export function visionCacheDir({ dataDir }: Pick<Store, 'dataDir'>): string {
  return join(dataDir, 'vision-cache');
}

/** Keeps a picture, unless the folder cannot be written. */
export function keepScreenshot(folder: string | undefined, data: string): void {
  if (!folder) return;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(join(folder, `${randomUUID()}.jpg`), data, { encoding: 'base64', mode: 0o600 });
  } catch {}
}

/** Deletes pictures older than a day. Never fails. */
export async function sweepVisionCache(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names) {
    const file = join(folder, name);
    try {
      if ((await stat(file)).mtimeMs < Date.now() - KEPT_MS) await rm(file);
    } catch {}
  }
}

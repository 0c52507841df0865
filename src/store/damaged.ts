// Databases whose file is damaged: a crash of the disk or another program has been there. As with other
// files, what is left of it is kept, a new one takes its place, and the user is told.

import { readdirSync, renameSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { UNREADABLE_FILE } from './json-file.ts';

/** SQLite's numbers for a malformed file and for one that is no database at all. */
const DAMAGE = [11, 26];
const MARK = '.unreadable-';

export function isDamage(error: unknown): boolean {
  const { errcode = 0 } = error as { errcode?: number };
  // Above the last eight bits stands which part it is.
  return DAMAGE.includes(errcode & 0xff);
}

/** `holds` says what the user misses. */
export function keepDatabaseAside(file: string, holds = 'what it holds'): void {
  const aside = `${file}${MARK}${Date.now()}`;
  // The log first: a new file would take it for its own.
  for (const part of ['-wal', '-shm', '']) {
    try {
      renameSync(file + part, aside + part);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }
  const told = `${file} is damaged. It is kept as ${basename(aside)}, and work goes on without ${holds}.`;
  process.emitWarning(told, UNREADABLE_FILE);
}

/** When a damaged file of this name was kept aside last; 0 when there was none. */
export function lastDamage(file: string): number {
  const start = `${basename(file)}${MARK}`;
  const times = readdirSync(dirname(file)).map((name) =>
    name.startsWith(start) ? Number(name.slice(start.length)) || 0 : 0,
  );
  return Math.max(0, ...times);
}

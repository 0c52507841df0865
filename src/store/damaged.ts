// Databases whose file is damaged: a crash of the disk or another program has been there. As with other
// files, what is left of it is kept, a new one takes its place, and the user is told.

import { closeSync, openSync, readdirSync, readSync, renameSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Database } from './database.ts';
import { UNREADABLE_FILE } from './json-file.ts';

/** SQLite's numbers for a malformed file and for one that is no database at all. */
const DAMAGE = [11, 26];
const MARK = '.unreadable-';

/** SQLite's number for a disk that refuses to read or write. */
const TROUBLE = 10;

export const isDamage = (error: unknown) => DAMAGE.includes(codeOf(error));
export const isDiskError = (error: unknown) => codeOf(error) === TROUBLE;

/** The last eight bits are the kind of error; the bits above tell its details. */
const codeOf = (error: unknown) => ((error as { errcode?: number }).errcode ?? 0) & 0xff;

/**
 * Whether the file itself is damaged. SQLite also says "malformed" when the disk failed to deliver a part, so
 * the file must be readable to its end, and a new connection must find the damage too.
 */
export function isSpoilt(file: string): boolean {
  if (!isReadable(file)) return false;
  try {
    const fresh = new DatabaseSync(file, { readOnly: true });
    try {
      const found = fresh.prepare('PRAGMA integrity_check(1)').get();
      return found?.integrity_check !== 'ok';
    } finally {
      fresh.close();
    }
  } catch (error) {
    return isDamage(error);
  }
}

/** Whether the disk hands over the whole file, and the log beside it. */
function isReadable(file: string): boolean {
  const buffer = Buffer.allocUnsafe(1024 * 1024);
  for (const part of [file, `${file}-wal`]) {
    let handle: number | undefined;
    try {
      handle = openSync(part, 'r');
      while (readSync(handle, buffer) > 0);
    } catch (error) {
      const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
      if (!isMissing) return false;
    } finally {
      if (handle !== undefined) closeSync(handle);
    }
  }
  return true;
}

/** Code of the warning that the list of people who must never be written to may have lost some. */
export const PROTECTION_LOST = 'PROTECTION_LOST';

/** `holds` says what the user misses; `protects` that the file lists people who must never be written to. */
export function keepDatabaseAside(file: string, { holds = 'what it holds', protects = false }): void {
  const aside = `${file}${MARK}${Date.now()}`;
  // The log is moved first: a new database would take it for its own.
  for (const part of ['-wal', '-shm', '']) {
    try {
      renameSync(file + part, aside + part);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }
  const told = `${file} is damaged. It is kept as ${basename(aside)}, and work goes on without ${holds}.`;
  if (!protects) process.emitWarning(told, UNREADABLE_FILE);
  else process.emitWarning(`${told} ${LOOK_FIRST}`, { type: UNREADABLE_FILE, code: PROTECTION_LOST });
}

const LOOK_FIRST =
  'Nothing goes out by itself until you have looked at the lists of people who must not be written to, and resumed automatic runs.';

/** When a damaged file of this name was kept aside last; 0 when there was none. */
export function lastDamage(file: string): number {
  const start = `${basename(file)}${MARK}`;
  const times = readdirSync(dirname(file)).map((name) =>
    name.startsWith(start) ? Number(name.slice(start.length)) || 0 : 0,
  );
  return Math.max(0, ...times);
}

/** Copies into a new file what can still be read of the damaged one before it. */
export function rescue(db: Database): void {
  const damaged = new DatabaseSync(`${db.file}${MARK}${db.beganAnewAt}`, {
    readOnly: true,
    defensive: false,
  });
  const enforced = db.get<{ foreign_keys: number }>('PRAGMA foreign_keys')?.foreign_keys;
  try {
    // Without this, nothing can be read from a file that was cut off.
    damaged.exec('PRAGMA writable_schema = ON');
    // Rows may refer to others that are lost.
    db.exec('PRAGMA foreign_keys = OFF');
    const level = damaged.prepare('PRAGMA user_version').get();
    db.exec(`PRAGMA user_version = ${Number(level?.user_version)}`);
    const tables = db.all<{ name: string }>(
      `SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'`,
    );
    db.transaction(() => {
      for (const { name } of tables) rescueTable(name, damaged, db);
    });
  } catch {
    // Nothing of the damaged file can be read.
  } finally {
    db.exec(`PRAGMA foreign_keys = ${enforced}`);
    damaged.close();
  }
}

/** Reads forwards up to the damaged place, then backwards from the end to it. */
function rescueTable(table: string, damaged: DatabaseSync, db: Database): void {
  const known = columnsIn(damaged, table);
  const columns = db
    .all<{ name: string }>(COLUMNS, table)
    .flatMap(({ name }) => (known.has(name) ? [name] : []));
  if (columns.length === 0) return;
  // The row number keeps a row from being copied twice.
  const insert = `INSERT OR IGNORE INTO ${table} (rowid, ${columns}) VALUES (:rowid_, ${columns.map((name) => `:${name}`)})`;
  for (const order of ['ASC', 'DESC']) {
    try {
      const rows = damaged.prepare(
        `SELECT rowid AS rowid_, ${columns} FROM ${table} ORDER BY rowid ${order}`,
      );
      for (const row of rows.iterate()) db.run(insert, row);
      return;
    } catch {
      // The damaged place is reached.
    }
  }
}

const COLUMNS = 'SELECT name FROM pragma_table_info(?)';

/** The columns of a table; none when the damaged file has lost it, which is no damage of the new file. */
function columnsIn(damaged: DatabaseSync, table: string): Set<unknown> {
  try {
    const columns = damaged.prepare(COLUMNS).all(table);
    return new Set(columns.map(({ name }) => name));
  } catch {
    return new Set();
  }
}

// Handles damaged database files, for example after a disk error. As with other files, the damaged file is
// kept, a new one takes its place, and the user is told.

import { copyFileSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Database } from './database.ts';
import { DiskTrouble } from './disk-trouble.ts';
import { UNREADABLE_FILE } from './json-file.ts';

/** SQLite's error codes for a damaged file, and for a file that is not a database. */
const DAMAGE = [11, 26];
const MARK = '.unreadable-';

/**
 * SQLite's error codes for a disk that refuses to read, write or open a file. If a file could only be opened
 * for reading, the connection stays read-only, and the first change fails.
 */
const TROUBLE = [8, 10, 14];

export const isDamage = (error: unknown) => DAMAGE.includes(codeOf(error));
export const isDiskError = (error: unknown) => TROUBLE.includes(codeOf(error));

/** The last eight bits are the kind of error. The bits above contain details. */
const codeOf = (error: unknown) => ((error as { errcode?: number }).errcode ?? 0) & 0xff;

/**
 * Whether the file itself is damaged. SQLite also reports damage when the disk fails to read a part, so a
 * copy is checked.
 */
export function isSpoilt(file: string): boolean {
  try {
    return withCopy(file, (copy) => {
      const found = copy.prepare('PRAGMA integrity_check(1)').get();
      return found?.integrity_check !== 'ok';
    });
  } catch (error) {
    return isDamage(error);
  }
}

/** Opens a copy of the file and of its log. Throws `DiskTrouble` if the disk cannot read both completely. */
function withCopy<T>(file: string, work: (copy: DatabaseSync) => T): T {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-copy-'));
  try {
    const copy = join(folder, 'copy.db');
    for (const part of ['', '-wal']) {
      try {
        copyFileSync(file + part, copy + part);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw new DiskTrouble(file, error);
      }
    }
    const connection = new DatabaseSync(copy, { readOnly: true, defensive: false });
    try {
      return work(connection);
    } finally {
      connection.close();
    }
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Code of the warning that people who must never be written to may be missing from their list. */
export const PROTECTION_LOST = 'PROTECTION_LOST';

interface Loss {
  /** What the file contains, for the message to the user: "work goes on without …". */
  holds?: string;
  /** The file lists people who must never be written to. */
  protects?: boolean;
}

export function keepDatabaseAside(file: string, loss: Loss): void {
  const at = Date.now();
  const aside = nameAside(file, at);
  // The log file is moved first. Otherwise a new database would use it as its own.
  for (const part of ['-wal', '-shm', '']) {
    try {
      renameSync(file + part, aside + part);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }
  // If the file protects people, the user is told later, when a new file contains all rows that could be
  // read.
  if (!loss.protects) tellOfLoss(file, at, loss);
}

const nameAside = (file: string, at: number) => `${file}${MARK}${at}`;

/** Tells the user about a damaged file that was kept aside at this time. */
export function tellOfLoss(file: string, at: number, { holds = 'what it holds', protects }: Loss): void {
  const told = `${file} is damaged. It is kept as ${basename(nameAside(file, at))}, and work goes on without ${holds}.`;
  if (!protects) process.emitWarning(told, UNREADABLE_FILE);
  else process.emitWarning(`${told} ${LOOK_FIRST}`, { type: UNREADABLE_FILE, code: PROTECTION_LOST });
}

const LOOK_FIRST =
  'Nothing goes out by itself until you have looked at the lists of people who must not be written to, and resumed automatic runs.';

/** When a damaged file with this name was last put aside; 0 when there was none. */
export function lastDamage(file: string): number {
  const start = `${basename(file)}${MARK}`;
  const times = readdirSync(dirname(file)).map((name) =>
    name.startsWith(start) ? Number(name.slice(start.length)) || 0 : 0,
  );
  return Math.max(0, ...times);
}

/**
 * Copies the readable rows of the damaged file that was kept aside at this time to a new database. Throws
 * `DiskTrouble` if the disk cannot read that file.
 */
export function rescue(file: string, at: number, db: Database): void {
  const enforced = db.get<{ foreign_keys: number }>('PRAGMA foreign_keys')?.foreign_keys;
  try {
    // Rows may refer to others that are lost.
    db.exec('PRAGMA foreign_keys = OFF');
    withCopy(nameAside(file, at), (damaged) => {
      // Without this, nothing can be read from a truncated file.
      damaged.exec('PRAGMA writable_schema = ON');
      const level = damaged.prepare('PRAGMA user_version').get();
      db.exec(`PRAGMA user_version = ${Number(level?.user_version)}`);
      const tables = db.all<{ name: string }>(
        `SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'`,
      );
      db.transaction(() => {
        for (const { name } of tables) rescueTable(name, damaged, db);
      });
    });
  } catch (error) {
    // Nothing can be read from a file that is not a database at all.
    if (!isDamage(error)) throw error;
  } finally {
    db.exec(`PRAGMA foreign_keys = ${enforced}`);
  }
}

/** Reads forwards up to the damaged place, then backwards from the end to it. */
function rescueTable(table: string, damaged: DatabaseSync, db: Database): void {
  const known = columnsIn(damaged, table);
  const columns = db
    .all<{ name: string }>(COLUMNS, table)
    .flatMap(({ name }) => (known.has(name) ? [name] : []));
  if (columns.length === 0) return;
  // The row id prevents a row from being copied twice.
  const insert = `INSERT OR IGNORE INTO ${table} (rowid, ${columns}) VALUES (:rowid_, ${columns.map((name) => `:${name}`)})`;
  for (const order of ['ASC', 'DESC']) {
    try {
      const rows = damaged.prepare(
        `SELECT rowid AS rowid_, ${columns} FROM ${table} ORDER BY rowid ${order}`,
      );
      for (const row of rows.iterate()) db.run(insert, row);
      return;
    } catch {
      // The damaged place was reached.
    }
  }
}

const COLUMNS = 'SELECT name FROM pragma_table_info(?)';

/** The columns of a table; none when the table is missing in the damaged file. */
function columnsIn(damaged: DatabaseSync, table: string): Set<unknown> {
  try {
    const columns = damaged.prepare(COLUMNS).all(table);
    return new Set(columns.map(({ name }) => name));
  } catch {
    return new Set();
  }
}

// Handles damaged database files, for example after a disk error. As with other files, the damaged file is
// kept, a new one takes its place, and the user is told.

import {
  closeSync,
  copyFileSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Database } from './database.ts';
import { DiskTrouble } from './disk-trouble.ts';
import { UNREADABLE_FILE } from './json-file.ts';

/** SQLite's error codes for a damaged file, and for a file that is not a database. */
const DAMAGE = [11, 26];
const MARK = '.unreadable-';

const READ_ONLY = 8;
/**
 * SQLite's error codes for a disk that refuses to read, write or open a file. If a file could only be opened
 * for reading, the connection stays read-only, and the first change fails.
 */
const TROUBLE = [READ_ONLY, 10, 14];

export const isDamage = (error: unknown) => DAMAGE.includes(codeOf(error)) || isUnsupported(error);
export const isDiskError = (error: unknown) => TROUBLE.includes(codeOf(error));
export const isReadOnly = (error: unknown) => codeOf(error) === READ_ONLY;

/** The header names a format that SQLite does not know. This has no code of its own. */
const isUnsupported = (error: unknown) => (error as Error | undefined)?.message === 'unsupported file format';

/** The last eight bits are the kind of error. The bits above contain details. */
const codeOf = (error: unknown) => ((error as { errcode?: number }).errcode ?? 0) & 0xff;

const HEADER_SIZE = 100;
/** What every file of this application starts with. */
const KIND = Buffer.from('SQLite format 3\0');
/** Positions in the header of the formats needed to write, to read, and to read the tables. */
const FORMATS = [
  { at: 18, newest: 2 },
  { at: 19, newest: 2 },
  { at: 47, newest: 4 },
];
/** Which version of SQLite last changed the header: 3053004 is 3.53.4. */
const WRITER = 96;

/**
 * Only a newer version of SQLite writes a newer format, and it notes its own version beside it. Without that
 * note, the format's number is damaged.
 */
export function formatOf(file: string, error?: unknown): 'known' | 'newer' | 'damaged' {
  const header = Buffer.alloc(HEADER_SIZE);
  try {
    const opened = openSync(file, 'r');
    try {
      readSync(opened, header);
    } finally {
      closeSync(opened);
    }
  } catch (error) {
    throw new DiskTrouble(file, error);
  }
  if (FORMATS.every(({ at, newest }) => header[at] <= newest)) {
    // The number is in the log file, whose checksums would have shown any damage.
    return isUnsupported(error) ? 'newer' : 'known';
  }
  const [major, minor, patch] = String(process.versions.sqlite).split('.').map(Number);
  const own = major * 1_000_000 + minor * 1000 + patch;
  const writer = header.readUInt32BE(WRITER);
  const isPlausible = header.subarray(0, KIND.length).equals(KIND) && writer < 4_000_000;
  return isPlausible && writer > own ? 'newer' : 'damaged';
}

/**
 * Writes the usual values over those of a damaged header, so that the rows behind it can be read. They are the
 * same in all files of this application.
 */
function mendHeader(copy: string): void {
  const opened = openSync(copy, 'r+');
  const write = (at: number, ...bytes: number[]) =>
    writeSync(opened, Buffer.from(bytes), 0, bytes.length, at);
  try {
    write(0, ...KIND);
    write(16, 0x10, 0); // pages of 4096 bytes
    write(20, 0, 64, 32, 32); // how pages are filled
    write(28, 0, 0, 0, 0); // the number of pages: as many as there are
    write(59, 1); // UTF-8
    for (const { at, newest } of FORMATS) write(at, newest);
  } finally {
    closeSync(opened);
  }
}

/**
 * Whether the file itself is damaged. SQLite also reports damage when the disk fails to read a part, so a
 * copy is checked.
 */
export function isFileDamaged(file: string): boolean {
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
function withCopy<T>(file: string, work: (copy: DatabaseSync) => T, prepare?: (copy: string) => void): T {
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
    prepare?.(copy);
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
  if (!loss.protects) reportDamagedFile(file, at, loss);
}

const nameAside = (file: string, at: number) => `${file}${MARK}${at}`;

/** Tells the user about a damaged file that was kept aside at this time. */
export function reportDamagedFile(
  file: string,
  at: number,
  { holds = 'what it holds', protects }: Loss,
): void {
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
    const copyRows = (damaged: DatabaseSync) => {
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
    };
    withCopy(nameAside(file, at), copyRows, mendHeader);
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

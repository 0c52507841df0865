// Databases whose file is damaged: a crash of the disk or another program has been there. As with other
// files, what is left of it is kept, a new one takes its place, and the user is told.

import { readdirSync, renameSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Database } from './database.ts';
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

/** Copies into a new file what can still be read of the damaged one before it. */
export function rescue(db: Database): void {
  const damaged = new DatabaseSync(`${db.file}${MARK}${db.beganAnewAt}`, {
    readOnly: true,
    defensive: false,
  });
  const enforced = db.get<{ foreign_keys: number }>('PRAGMA foreign_keys')?.foreign_keys;
  try {
    // Without it nothing is read of a file that was cut off.
    damaged.exec('PRAGMA writable_schema = ON');
    // What a row refers to may be lost.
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
    // Nothing of it can be read.
  } finally {
    db.exec(`PRAGMA foreign_keys = ${enforced}`);
    damaged.close();
  }
}

/** Up to the damaged place, and from the end back to it. */
function rescueTable(table: string, damaged: DatabaseSync, db: Database): void {
  const known = columnsIn(damaged, table);
  const columns = db
    .all<{ name: string }>(COLUMNS, table)
    .flatMap(({ name }) => (known.has(name) ? [name] : []));
  if (columns.length === 0) return;
  // With its number no row comes twice.
  const insert = `INSERT OR IGNORE INTO ${table} (rowid, ${columns}) VALUES (:rowid_, ${columns.map((name) => `:${name}`)})`;
  for (const order of ['ASC', 'DESC']) {
    try {
      const rows = damaged.prepare(
        `SELECT rowid AS rowid_, ${columns} FROM ${table} ORDER BY rowid ${order}`,
      );
      for (const row of rows.iterate()) db.run(insert, row);
      return;
    } catch {
      // The damaged place.
    }
  }
}

const COLUMNS = 'SELECT name FROM pragma_table_info(?)';

/** Those of a table that is lost are none: its damage is not that of the new file. */
function columnsIn(damaged: DatabaseSync, table: string): Set<unknown> {
  try {
    const columns = damaged.prepare(COLUMNS).all(table);
    return new Set(columns.map(({ name }) => name));
  } catch {
    return new Set();
  }
}

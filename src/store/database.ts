// SQLite for all modules that store tables: one connection per file, a write-ahead log, cached statements,
// transactions, and migrations of older files.

import { chmodSync, existsSync, renameSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { MINUTE } from '../shared/shared.ts';
import {
  formatOf,
  isDamage,
  isDiskError,
  isFileDamaged,
  isReadOnly,
  keepDatabaseAside,
  lastDamage,
  reportDamagedFile,
  rescue,
} from './damaged.ts';
import { DiskTrouble } from './disk-trouble.ts';
import { fileStamp } from './json-file.ts';

export type SqlValue = string | number | bigint | boolean | Uint8Array | null | undefined;

/**
 * Values for `?` in order, or one object for `:name`. Members that the statement does not use are ignored.
 */
export type SqlParams = SqlValue[] | [Record<string, unknown>];

export interface Database {
  file: string;
  /** When this file replaced a damaged one, and began empty; 0 if that never happened. */
  beganAnewAt: number;
  /**
   * False after `close`, and after the file turned out to be damaged. The next time it is opened, a new file
   * is created.
   */
  isOpen(): boolean;
  /** Checks the whole file for damage. */
  check(): void;
  /** The first row, or undefined. */
  get<Row>(sql: string, ...params: SqlParams): Row | undefined;
  all<Row>(sql: string, ...params: SqlParams): Row[];
  /** Returns the rows one by one, for results that do not fit in memory. */
  each<Row>(sql: string, ...params: SqlParams): Iterable<Row>;
  /** Runs a statement that changes rows. `id` is the row id of the last inserted row. */
  run(sql: string, ...params: SqlParams): { changes: number; id: number };
  /** Runs a script with several statements and no parameters. */
  exec(script: string): void;
  /** Makes all changes of `work` or, if it throws, none. `work` must be synchronous. Calls may be nested. */
  transaction<T>(work: () => T): T;
  /** Like `transaction`, for what is deleted for good: it is then also gone from the write-ahead log. */
  erase<T>(work: () => T): T;
  /** Adds a column that is missing in older files. Returns false when it already exists. */
  addColumn(table: string, column: string, declaration: string): boolean;
  close(): void;
}

/** A change to the data of older files, which is made only once per file. */
export interface Migration {
  /** Runs in a transaction, together with the update of `user_version`. */
  run(db: Database): void;
  /**
   * If given, an error is reported here, and the file is opened anyway. This migration and the later ones are
   * tried again the next time. Without it, the file cannot be opened.
   */
  failed?(error: Error): void;
}

export interface DatabaseOptions {
  /**
   * Runs each time the file is opened, before the migrations. Creates missing tables, indexes and columns.
   */
  setUp?(db: Database): void;
  /** The first migration changes `user_version` from 0 to 1, the next to 2, and so on. */
  migrations?: Migration[];
  /** Foreign keys are enforced unless this is false. */
  foreignKeys?: boolean;
  /** For reading in a worker thread. Nothing is created or migrated. */
  readOnly?: boolean;
  /** What the user loses when the file is damaged. */
  holds?: string;
  /**
   * The file lists people who must never be written to. If it is damaged, everything that can still be read
   * is copied to the new file. This blocks the calling thread. Automation is paused until the user has
   * checked the list.
   */
  protects?: boolean;
}

/** How long a statement waits for another connection to finish writing, in milliseconds. */
const BUSY_TIMEOUT = 5000;

/** The smallest size of a database file, in bytes. */
const PAGE = 4096;

/** Readers scan much of the file, and return to the same parts, so they get a large cache. */
const READER_CACHE_KB = 32 * 1024;

/**
 * The only connection to a database. It is opened at the first operation, and again after a failure or
 * `close`.
 */
export function keepDatabase(file: string, options?: DatabaseOptions) {
  let db: Database | undefined;
  return {
    getDb(): Database {
      if (!db?.isOpen()) db = openDatabase(file, options);
      return db;
    },
    close(): void {
      db?.close();
    },
  };
}

/**
 * Puts a damaged file aside and creates a new one. If the disk failed to deliver the file, opening it is
 * tried again.
 */
export function openDatabase(file: string, options: DatabaseOptions = {}): Database {
  const open = () => {
    try {
      return connect(file, options);
    } catch (error) {
      const { syscall } = error as NodeJS.ErrnoException;
      throw isDiskError(error) || syscall ? new DiskTrouble(file, error) : error;
    }
  };
  try {
    return open();
  } catch (error) {
    if (options.readOnly || !(isDamage(error) || error instanceof DiskTrouble)) throw error;
    return open();
  }
}

function connect(file: string, options: DatabaseOptions): Database {
  if (!options.readOnly) {
    if (options.protects && !fileStamp(file)) beginWithRest(file, options);
    showLoss(file);
    hideFromOthers(file);
  }
  const connection = new DatabaseSync(file, {
    timeout: BUSY_TIMEOUT,
    readOnly: options.readOnly ?? false,
    enableForeignKeyConstraints: options.foreignKeys ?? true,
    allowUnknownNamedParameters: true,
  });
  const db = wrap(file, connection, options);
  if (options.readOnly) {
    db.exec(`PRAGMA cache_size = -${READER_CACHE_KB}`);
    return db;
  }
  try {
    db.exec('PRAGMA journal_mode = WAL');
    // What is deleted is overwritten in the file, too.
    db.exec('PRAGMA secure_delete = ON');
    options.setUp?.(db);
    migrate(db, options.migrations ?? []);
  } catch (error) {
    db.close();
    throw error;
  }
  return db;
}

/**
 * After a damaged file was kept aside, the new file starts with the rows that could be read. It gets its
 * final name only when it is complete, since the application may end in the meantime.
 */
function beginWithRest(file: string, options: DatabaseOptions): void {
  const at = lastDamage(file);
  if (at === 0) return;
  const fresh = `${file}.new`;
  for (const part of ['', '-wal', '-shm']) rmSync(fresh + part, { force: true });
  const db = connect(fresh, { ...options, protects: false, migrations: [] });
  try {
    rescue(file, at, db);
  } finally {
    db.close();
  }
  renameSync(fresh, file);
  reportDamagedFile(file, at, options);
}

/**
 * SQLite treats an empty file as a new database, and ignores its log file. If a disk error emptied the file,
 * an empty page is added, so that SQLite reports the damage.
 */
function showLoss(file: string): void {
  const { size, mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {};
  if (size !== 0) return;
  // If the file is new, another process may have just created it.
  const isOld = existsSync(`${file}-wal`) || Number(mtimeMs) < Date.now() - MINUTE;
  if (isOld) truncateSync(file, PAGE);
}

/**
 * SQLite creates files that all users of a computer can read. Its other files get the same mode as this one.
 */
function hideFromOthers(file: string): void {
  if (process.platform === 'win32') return; // Windows has no modes, but protects the user's folder
  if (!existsSync(file)) writeFileSync(file, '', { flag: 'a', mode: 0o600 });
  for (const part of ['', '-wal', '-shm']) if (existsSync(file + part)) chmodSync(file + part, 0o600);
}

function wrap(
  file: string,
  connection: DatabaseSync,
  { readOnly, holds, protects }: DatabaseOptions,
): Database {
  const statements = new Map<string, StatementSync>();
  const prepare = (sql: string) => {
    const known = statements.get(sql);
    if (known) return known;
    const statement = connection.prepare(sql);
    statements.set(sql, statement);
    return statement;
  };
  let depth = 0;

  const giveUp = (cause?: unknown) => {
    db.close();
    if (readOnly) return;
    const format = formatOf(file, cause);
    if (format === 'newer') {
      throw new Error(`${file} was written by a newer version of Tarvo AI, which is needed to open it.`, {
        cause,
      });
    }
    if (format === 'known' && !isFileDamaged(file)) throw new DiskTrouble(file, cause);
    keepDatabaseAside(file, { holds, protects });
  };
  const watched = <T>(work: () => T): T => {
    try {
      return work();
    } catch (error) {
      if (depth > 0) throw error;
      // If the file disappeared and came back, it must be opened again.
      if (isDiskError(error)) db.close();
      if (isDamage(error) || (isReadOnly(error) && formatOf(file) !== 'known')) giveUp(error);
      throw isDiskError(error) ? new DiskTrouble(file, error) : error;
    }
  };
  /** Makes all changes of `work`, or none. */
  const together = <T>(work: () => T): T => {
    const [begin, commit, rollback] =
      depth === 0
        ? ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK']
        : [`SAVEPOINT s${depth}`, `RELEASE s${depth}`, `ROLLBACK TO s${depth}; RELEASE s${depth}`];
    connection.exec(begin);
    depth++;
    try {
      const result = work();
      connection.exec(commit);
      return result;
    } catch (error) {
      // Some errors, such as a full disk, have already ended the transaction.
      if (connection.isTransaction) connection.exec(rollback);
      throw error;
    } finally {
      depth--;
    }
  };

  const db: Database = {
    file,
    beganAnewAt: lastDamage(file),
    isOpen: () => connection.isOpen,
    check() {
      const found = db.get<{ quick_check: string }>('PRAGMA quick_check(1)');
      if (found?.quick_check !== 'ok' && connection.isOpen) giveUp();
    },
    get: <Row>(sql: string, ...params: SqlParams) =>
      watched(() => prepare(sql).get(...(bindable(params) as SQLInputValue[])) as Row | undefined),
    all: <Row>(sql: string, ...params: SqlParams) =>
      watched(() => prepare(sql).all(...(bindable(params) as SQLInputValue[])) as Row[]),
    each: <Row>(sql: string, ...params: SqlParams) =>
      prepare(sql).iterate(...(bindable(params) as SQLInputValue[])) as Iterable<Row>,
    run: (sql, ...params) =>
      watched(() => {
        const { changes, lastInsertRowid } = prepare(sql).run(...(bindable(params) as SQLInputValue[]));
        return { changes: Number(changes), id: Number(lastInsertRowid) };
      }),
    exec: (script) => watched(() => connection.exec(script)),
    transaction: (work) => watched(() => together(work)),
    erase(work) {
      const result = db.transaction(work);
      if (depth > 0) return result;
      try {
        connection.exec('PRAGMA busy_timeout = 0; PRAGMA wal_checkpoint(TRUNCATE)');
      } catch {
        // Somebody reads the file. The log stays until the next time, or until the file is closed.
      } finally {
        connection.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT}`);
      }
      return result;
    },
    addColumn(table, column, declaration) {
      const columns = db.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table);
      if (columns.some(({ name }) => name === column)) return false;
      connection.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`);
      return true;
    },
    close() {
      statements.clear();
      if (connection.isOpen) connection.close();
    },
  };
  return db;
}

function migrate(db: Database, migrations: Migration[]): void {
  const level = db.get<{ user_version: number }>('PRAGMA user_version')?.user_version ?? 0;
  for (const [index, migration] of migrations.entries()) {
    if (index < level) continue;
    try {
      db.transaction(() => {
        migration.run(db);
        db.exec(`PRAGMA user_version = ${index + 1}`);
      });
    } catch (error) {
      if (!migration.failed) throw error;
      migration.failed(error as Error);
      return;
    }
  }
}

/**
 * Converts values that SQLite does not know: undefined, true and false. The driver passes every number as a
 * float, which a text column would store as "123.0", so integers are converted to `bigint`.
 */
function bindable(params: SqlParams): unknown[] {
  const [first] = params;
  if (first && typeof first === 'object' && !ArrayBuffer.isView(first)) {
    return [Object.fromEntries(Object.entries(first).map(([name, value]) => [name, plain(value)]))];
  }
  return params.map(plain);
}

function plain(value: unknown): unknown {
  if (value === undefined) return null;
  if (typeof value === 'boolean') return value ? 1n : 0n;
  return Number.isSafeInteger(value) ? BigInt(value as number) : value;
}

// SQLite for every subject that keeps tables: one connection a file, write-ahead log, statements
// prepared once, changes that happen whole or not at all, and upgrades of older files.

import { chmodSync, existsSync, renameSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { MINUTE } from '../shared/shared.ts';
import {
  isDamage,
  isDiskError,
  isSpoilt,
  keepDatabaseAside,
  lastDamage,
  rescue,
  tellOfLoss,
} from './damaged.ts';
import { DiskTrouble } from './disk-trouble.ts';
import { fileStamp } from './json-file.ts';

export type SqlValue = string | number | bigint | boolean | Uint8Array | null | undefined;

/** Values for `?` in order, or one record for `:name`, in which members without a name there are ignored. */
export type SqlParams = SqlValue[] | [Record<string, unknown>];

export interface Database {
  file: string;
  /** When an earlier, damaged file was replaced by this one, which began empty; 0 when none was. */
  beganAnewAt: number;
  /** False after `close`, and after the file turned out to be damaged: the next opening begins a new one. */
  isOpen(): boolean;
  /** Reads the whole file for damage. */
  check(): void;
  /** The first row, or undefined. */
  get<Row>(sql: string, ...params: SqlParams): Row | undefined;
  all<Row>(sql: string, ...params: SqlParams): Row[];
  /** Gives row by row, for results that do not fit in memory. */
  each<Row>(sql: string, ...params: SqlParams): Iterable<Row>;
  /** Runs a statement that changes rows; `id` is the number of the row inserted last. */
  run(sql: string, ...params: SqlParams): { changes: number; id: number };
  /** Runs a script of several statements without values. */
  exec(script: string): void;
  /** All changes of `work` or, when it throws, none. Synchronous; may be nested. */
  transaction<T>(work: () => T): T;
  /** Adds a column that an older file lacks; false when it was there. */
  addColumn(table: string, column: string, declaration: string): boolean;
  close(): void;
}

/** A change to the data of older files, made once in a file's life. */
export interface Migration {
  /** Runs in a transaction together with the new `user_version`. */
  run(db: Database): void;
  /**
   * When given, a failure is reported here and the file opens all the same: this migration and those
   * after it are tried again at the next opening. Without it the opening fails.
   */
  failed?(error: Error): void;
}

export interface DatabaseOptions {
  /** Runs at every opening, before the migrations: tables and indexes "if not exists", added columns. */
  setUp?(db: Database): void;
  /** The first migration brings a file from `user_version` 0 to 1, the next to 2, and so on. */
  migrations?: Migration[];
  /** Declared references are enforced unless this is false. */
  foreignKeys?: boolean;
  /** For readers in a worker of their own; nothing is created or upgraded. */
  readOnly?: boolean;
  /** What the user misses when the file is damaged. */
  holds?: string;
  /**
   * The file lists people who must never be written to. After damage the new file begins with what can still
   * be read of the old one, which blocks the calling thread, and automation waits until the user has looked.
   */
  protects?: boolean;
}

/** How long a statement waits for another connection's write before it fails, in milliseconds. */
const BUSY_TIMEOUT = 5000;

/** The smallest file that SQLite writes here, in bytes. */
const PAGE = 4096;

/** Readers go through much of the file and come back to the same parts, so they get a large cache. */
const READER_CACHE_KB = 32 * 1024;

/** The one connection of a subject: opens with the first operation, and again after a failure or `close`. */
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

/** Keeps a damaged file aside and begins a new one. A file that the disk failed to deliver is tried again. */
export function openDatabase(file: string, options: DatabaseOptions = {}): Database {
  const open = () => {
    try {
      return connect(file, options);
    } catch (error) {
      throw isDiskError(error) ? new DiskTrouble(file, error) : error;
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
    options.setUp?.(db);
    migrate(db, options.migrations ?? []);
  } catch (error) {
    db.close();
    throw error;
  }
  return db;
}

/**
 * Where a damaged file was kept aside, the new one begins with what is left of that. It gets its name once it
 * is whole: the application may end meanwhile.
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
  tellOfLoss(file, at, options);
}

/**
 * SQLite takes an empty file for a new one and ignores the log beside it. A file that was emptied by a fault
 * gets an empty page, so that SQLite reports the loss.
 */
function showLoss(file: string): void {
  const { size, mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {};
  if (size !== 0) return;
  // Another process may have created the file just now.
  const isOld = existsSync(`${file}-wal`) || Number(mtimeMs) < Date.now() - MINUTE;
  if (isOld) truncateSync(file, PAGE);
}

/** SQLite makes files that all users of a computer can read; files beside this one take over its mode. */
function hideFromOthers(file: string): void {
  if (process.platform === 'win32') return; // Windows has no modes; the user's folder is closed to others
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
    if (!isSpoilt(file)) throw new DiskTrouble(file, cause);
    keepDatabaseAside(file, { holds, protects });
  };
  const watched = <T>(work: () => T): T => {
    try {
      return work();
    } catch (error) {
      if (depth === 0 && isDamage(error)) giveUp(error);
      if (depth === 0 && isDiskError(error)) {
        // A file that was taken away and came back must be opened again.
        db.close();
        throw new DiskTrouble(file, error);
      }
      throw error;
    }
  };
  /** Makes all changes of `work` or none. */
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
      // Some failures (a full disk) have already ended the transaction.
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
 * SQLite knows neither absent values nor true and false. The driver binds every number as a fraction, which
 * a text column would keep as "123.0", so whole ones are handed over as whole.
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

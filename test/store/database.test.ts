/*
 * Runs the database layer against real SQLite files, in a folder that is new for each test.
 * openDatabase gives one connection, while keepDatabase gives getDb, which has to be called for
 * every use because it can open the file again after a failure. The tests on damage fill a file,
 * close it, change its bytes and open it again, then compare the rows, the copies put aside and
 * the warnings. Closing comes first because a log beside the open file can hold part of the data.
 */
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keepDatabase, openDatabase } from '../../src/store/store.ts';
import { isClosedToOthers } from '../doubles/closed-to-others.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvo-db-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * IF NOT EXISTS lets this run again on a file that already has the table. The ids are assigned by
 * SQLite when an insert leaves them out, counting from 1.
 */
const PEOPLE = 'CREATE TABLE IF NOT EXISTS people (id INTEGER PRIMARY KEY, name TEXT, open INTEGER)';
/**
 * The options come last, so a test can replace setUp as well as add to it.
 */
const open = (options = {}) =>
  openDatabase(join(folder, 'a.db'), { setUp: (db) => db.exec(PEOPLE), ...options });

test('values can be given as a record or a list; absent values are stored as NULL and flags as 0 and 1', () => {
  const db = open();
  // The statement names no `:extra`, so that entry must be ignored, although its value could not
  // be stored in a column.
  const record = { name: 'Ada', open: true, extra: { not: 'a column' } };
  expect(db.run('INSERT INTO people (name, open) VALUES (:name, :open)', record)).toEqual({
    changes: 1,
    id: 1,
  });
  db.run('INSERT INTO people (name, open) VALUES (?, ?)', undefined, false);
  expect(db.all('SELECT * FROM people')).toMatchObject([
    { id: 1, name: 'Ada', open: 1 },
    { id: 2, name: null, open: 0 },
  ]);
  db.close();
});

test('only the user can read the files, also those of earlier versions', () => {
  // An empty file counts as an empty SQLite database, so this one is opened and not replaced, and
  // its wide permissions have to be narrowed.
  writeFileSync(join(folder, 'a.db'), '');
  chmodSync(join(folder, 'a.db'), 0o644);
  const db = open();
  const files = readdirSync(folder).map((name) => join(folder, name));
  // SQLite keeps a log and a shared index beside the database while it is open, hence three files,
  // and hence the check before closing.
  expect(files).toHaveLength(3);
  expect(files.filter((file) => !isClosedToOthers(file))).toEqual([]);
  db.close();
});

test('a transaction that fails is undone, and one inside another undoes only its own changes', () => {
  const db = open();
  const add = (name: string) => db.run('INSERT INTO people (name) VALUES (?)', name);
  const fail = () => {
    throw new Error('no');
  };
  db.transaction(() => {
    add('kept');
    // The error is caught inside the outer transaction, which can therefore still commit. If the
    // inner failure undid everything, 'kept' would be missing. `add` returns an object, so `&&`
    // goes on to `fail`.
    expect(() => db.transaction(() => add('inner') && fail())).toThrow('no');
  });
  expect(() => db.transaction(() => add('outer') && fail())).toThrow('no');
  expect(db.all('SELECT name FROM people')).toMatchObject([{ name: 'kept' }]);
  db.close();
});

test('what is erased is in none of the files, unless somebody reads them just now', () => {
  const db = open();
  // Searches the raw bytes, since deleted rows can remain in unused parts of the database or in
  // the log where no query finds them.
  const hasSecret = () =>
    readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes('SECRET'));
  const erase = () => db.erase(() => db.run('DELETE FROM people'));
  const add = () => db.run('INSERT INTO people (name) VALUES (?)', 'SECRET');
  add();
  expect(hasSecret()).toBe(true);
  erase();
  expect(hasSecret()).toBe(false);
  // Two rows are needed so that the reader below is still in the middle of its query after one
  // step.
  add();
  add();
  const reader = open({ readOnly: true });
  // An iterator that was started but not finished keeps its view of the old data, and so stands in
  // the way of clearing the log.
  const rows = reader.each('SELECT * FROM people')[Symbol.iterator]();
  rows.next();
  // The rows must be deleted and the result returned despite the reader. Whether the text is still
  // in a file is not checked until the reader is gone.
  expect(erase()).toMatchObject({ changes: 2 });
  rows.return?.();
  reader.close();
  // No rows are left to delete, but this call still has to remove the remains that the previous
  // one could not.
  erase();
  expect(hasSecret()).toBe(false);
  db.close();
});

test('each migration runs once per file, and one that failed is tried again at the next opening', () => {
  const ran: string[] = [];
  const failures: string[] = [];
  let broken = true;
  const migrations = [
    { run: () => ran.push('first') },
    {
      run(db: ReturnType<typeof open>) {
        // The row is inserted before the error, so the empty table after the first opening proves
        // that a failed migration is undone.
        db.run("INSERT INTO people (name) VALUES ('half')");
        if (broken) throw new Error('not now');
      },
      failed: (error: Error) => failures.push(error.message),
    },
    { run: () => ran.push('third') },
  ];
  // The opening succeeds despite the failure, but 'third' does not run: later migrations wait for
  // the one before them.
  const first = open({ migrations });
  expect(first.all('SELECT * FROM people')).toEqual([]);
  first.close();
  expect(ran).toEqual(['first']);

  broken = false;
  // The first pass runs the second and third migration, and the second pass runs none. A repeated
  // run would show as another 'third' or another 'half' row.
  for (let opening = 0; opening < 2; opening++) open({ migrations }).close();
  expect(ran).toEqual(['first', 'third']);
  expect(failures).toEqual(['not now']);
  const last = open({ readOnly: true });
  expect(last.all('SELECT name FROM people')).toMatchObject([{ name: 'half' }]);
  last.close();
});

test('whole numbers stay whole, also in text columns', () => {
  const db = openDatabase(join(folder, 'numbers.db'));
  db.exec('CREATE TABLE kept (word TEXT, any)');
  // A number bound as a floating-point value would end up in the text column as '123.0'.
  db.run('INSERT INTO kept VALUES (?, ?)', 123, 4.5);
  db.run('INSERT INTO kept VALUES (:word, :any)', { word: 7, any: true });
  // 5 / 2 gives 2 only if the bound 2 arrives as an integer; otherwise the result would be 2.5.
  expect(db.all('SELECT word, any, 5 / ? AS half FROM kept', 2)).toEqual([
    { word: '123', any: 4.5, half: 2 },
    { word: '7', any: 1, half: 2 },
  ]);
  db.close();
});

// The numbers are the share of the file that is kept and the fewest rows that must be found
// afterwards.
test.each([
  ['is cut off in the middle', 0.5, 100],
  ['has lost everything but its log', 0, 1],
])('the readable rows of a file that %s are copied to a new one', (_how, part, min) => {
  vi.spyOn(process, 'emitWarning').mockReturnValue();
  const file = join(folder, 'a.db');
  const fill = open();
  // 500 rows of 400 characters make about 200,000 bytes, so half of the file still contains many
  // complete rows.
  for (let row = 0; row < 500; row++) fill.run('INSERT INTO people (name) VALUES (?)', 'Ada '.repeat(100));
  // The log file exists only while the database is open.
  const log = readFileSync(`${file}-wal`);
  // Closing moves the content of the log into the database, so the file read next is complete.
  fill.close();
  const whole = readFileSync(file);
  writeFileSync(file, whole.subarray(0, whole.length * part));
  // The log saved earlier is now the only source of rows, beside a database of zero bytes.
  if (part === 0) writeFileSync(`${file}-wal`, log);

  const db = openDatabase(file, { setUp: (db) => db.exec(PEOPLE), protects: true });
  expect(db.all('SELECT name FROM people').length).toBeGreaterThanOrEqual(min);
  db.close();
});

/** Positions in the header: the formats needed to write, to read, and to read the tables. */
const FORMATS = [18, 19, 47];

test.each([...FORMATS, 0, 16, 21, 31, 59])('a file whose header is damaged at byte %i loses no row', (at) => {
  vi.spyOn(process, 'emitWarning').mockReturnValue();
  const file = join(folder, 'a.db');
  const { getDb, close } = keepDatabase(file, { setUp: (db) => db.exec(PEOPLE), protects: true });
  const add = () => getDb().run("INSERT INTO people (name) VALUES ('Ada')");
  add();
  close();
  // Only one byte differs from the intact file, so the row is still there and has to be recovered.
  const damaged = readFileSync(file).fill(at === 31 ? 1 : 255, at, at + 1);
  writeFileSync(file, damaged);

  // This number only prevents changes, so the first one shows the damage.
  if (at === 18) expect(add).toThrow('try again');
  add();
  // One row was recovered from the damaged file and one was added after it.
  expect(getDb().all('SELECT name FROM people')).toHaveLength(2);
  const aside = readdirSync(folder).filter((name) => name.includes('unreadable'));
  // The list with a single `true` means that there is exactly one copy and that it has the damaged
  // bytes unchanged.
  expect(aside.map((name) => readFileSync(join(folder, name)).equals(damaged))).toEqual([true]);
  close();
});

test.each([...FORMATS, null])(
  'a file of a newer version is never put aside (newer format at byte %s)',
  (at) => {
    const file = join(folder, 'a.db');
    const { getDb, close } = keepDatabase(file, { setUp: (db) => db.exec(PEOPLE), protects: true });
    const add = () => getDb().run("INSERT INTO people (name) VALUES ('Ada')");
    add();
    // The added column and the high user_version imitate what a later version of the application
    // could have done to the file.
    getDb().exec('ALTER TABLE people ADD COLUMN later TEXT; PRAGMA user_version = 99');
    close();
    const newer = readFileSync(file);
    // SQLite keeps the version of the library that last wrote the file at this position, here
    // 3.999.0. Changes to the same format bytes are treated as damage in the previous test, where
    // the file has no such signs of a newer writer.
    newer.writeUInt32BE(3_999_000, 96);
    if (at !== null) newer[at]++;
    writeFileSync(file, newer);

    // Without a newer format the file can still be used, so the new row follows the existing one.
    if (at === null) expect(add().id).toBe(2);
    else {
      // Tried twice, because the first refusal must not lead the next attempt to replace the file.
      for (const _start of [1, 2]) expect(add).toThrow('written by a newer version of Tarvo AI');
      expect(readFileSync(file).equals(newer)).toBe(true);
    }
    close();
    expect(readdirSync(folder)).toEqual(['a.db']);
  },
);

test.each([
  ['is no database', 0],
  ['is damaged inside', 40_000],
])('a file that %s is kept as a copy and reported, and a new one replaces it', (_how, from) => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue();
  const file = join(folder, 'a.db');
  const fill = open();
  for (let row = 0; row < 500; row++) fill.run('INSERT INTO people (name) VALUES (?)', 'Ada '.repeat(100));
  fill.close();
  // Starting at 0 destroys the header, while starting at 40,000 leaves the beginning of the file
  // intact and ruins pages further on.
  const damaged = readFileSync(file).fill('?', from, 120_000);
  writeFileSync(file, damaged);

  // Without `protects`, no rows are copied here: the new file starts empty, and `holds` supplies
  // the words for the warning.
  const { getDb, close } = keepDatabase(file, { setUp: (db) => db.exec(PEOPLE), holds: 'the people' });
  const count = () => getDb().all('SELECT name FROM people').length;
  // With an intact header the file opens normally, and the damage shows only when the rows are
  // read. That call fails, and the next one gets the new file.
  if (from > 0) expect(count).toThrow('malformed');
  expect(count()).toBe(0);
  const aside = readdirSync(folder).find((name) => name.startsWith('a.db.unreadable-')) ?? '';
  expect(readFileSync(join(folder, aside)).equals(damaged)).toBe(true);
  // The part of the name after the first dash is the time of the replacement, and the new database
  // must report the same one.
  expect(getDb().beganAnewAt).toBe(Number(aside.split('-')[1]));
  expect(warn.mock.calls).toEqual([
    [`${file} is damaged. It is kept as ${aside}, and work goes on without the people.`, 'UnreadableFile'],
  ]);
  close();
});

// On Windows, an open file cannot be deleted.
test.skipIf(process.platform === 'win32').each([
  ['could not be read for a moment', (file: string) => cpSync(`${file}.sound`, file)],
  ['cannot be read', (file: string) => mkdirSync(file)],
])('an intact file that %s stays where it is, with all its rows', (_how, answerAgain) => {
  const told = vi.spyOn(process, 'emitWarning').mockReturnValue();
  const file = join(folder, 'a.db');
  const fill = open();
  for (let row = 0; row < 500; row++) fill.run('INSERT INTO people (name) VALUES (?)', 'Ada '.repeat(100));
  fill.close();
  cpSync(file, `${file}.sound`);

  const { getDb, close } = keepDatabase(file, { setUp: (db) => db.exec(PEOPLE), protects: true });
  const count = () => getDb().all('SELECT name FROM people').length;
  // Opens the connection before the file is exchanged below.
  getDb();
  // The open connection still uses the old file, which now contains garbage.
  writeFileSync(file, readFileSync(file).fill('?', 40_000, 120_000));
  rmSync(file);
  answerAgain(file);

  // The garbage seen through the old connection says nothing certain about what is now at the
  // path, so the error must not cause a replacement.
  expect(count).toThrow('cannot be reached just now');
  // In the second case the path is a folder, which can only be removed with `recursive`.
  rmSync(file, { recursive: true });
  cpSync(`${file}.sound`, file);
  expect(count()).toBe(500);
  expect(told).not.toHaveBeenCalled();
  expect(readdirSync(folder).filter((name) => name.includes('unreadable'))).toEqual([]);
  close();
});

test('the readable rows of a damaged file are copied even if the application was ended while doing so', () => {
  const told = vi.spyOn(process, 'emitWarning').mockReturnValue();
  const fill = open();
  for (let row = 0; row < 500; row++) fill.run('INSERT INTO people (name) VALUES (?)', 'Ada '.repeat(100));
  fill.close();
  const file = join(folder, 'a.db');
  writeFileSync(file, readFileSync(file).subarray(0, 100_000));

  // Failing in setUp leaves a replacement that was begun but not finished, as if the application
  // had ended at that point.
  const interrupted = (db: ReturnType<typeof open>) => {
    db.exec(PEOPLE);
    throw new Error('ended');
  };
  expect(() => open({ protects: true, setUp: interrupted })).toThrow('ended');
  // The unfinished replacement must not be taken for the real database, or the rows of the damaged
  // file would never be copied.
  const db = open({ protects: true });
  expect(db.all('SELECT * FROM people').length).toBeGreaterThan(10);
  expect(told).toHaveBeenLastCalledWith(
    expect.stringContaining('Nothing goes out by itself'),
    expect.objectContaining({ code: 'PROTECTION_LOST' }),
  );
  db.close();
});

test('a file that was opened read-only is opened again for the next change', () => {
  const { getDb, close } = keepDatabase(join(folder, 'a.db'), { setUp: (db) => db.exec(PEOPLE) });
  const add = () => getDb().run("INSERT INTO people (name) VALUES ('Ada')");
  // This setting belongs to the connection and not to the file. The failed insert has to make
  // getDb open a new connection, which accepts changes again.
  getDb().exec('PRAGMA query_only = ON');
  expect(add).toThrow('cannot be reached just now');
  expect(add().changes).toBe(1);
  close();
});

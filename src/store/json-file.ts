// Small files that are replaced whole: if the process ends at any moment, either the old content or the new
// one is there. What was read stays in memory until the file changes on disk.

import {
  closeSync,
  fsyncSync,
  linkSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writevSync,
} from 'node:fs';
import { DiskTrouble } from './disk-trouble.ts';

/** Name of the process's warnings about such files; their text is for the user. */
export const UNREADABLE_FILE = 'UnreadableFile';

/** For `leaveAlone`, when only a part of the file could be read: the next write keeps just that part. */
export const IN_PART = ['can only be read in part', 'the rest'] as const;

const DISK_FULL = 'The disk is full.';

/** The last content of each readable file: its text or, for `readKept`, its parsed value. */
const lastRead = new Map<string, { stamp: string; text?: string; value?: object }>();
/** Files that exist but could not be read, or only in part. */
const unread = new Set<string>();

/**
 * The object or list that a file holds; undefined when it is missing or spoilt. Every call gives a new
 * object, which the caller may change. `holds` says what the user misses. Throws `DiskTrouble` when the disk
 * does not answer and the content is not known: a caller that took the file for empty would overwrite it.
 */
export function readJson<T>(file: string, holds?: string): T | undefined {
  const text = readText(file);
  if (text === undefined) return undefined;
  try {
    const value = JSON.parse(text);
    if (value && typeof value === 'object') return value;
  } catch {}
  lastRead.delete(file);
  leaveAlone(file, 'cannot be read', holds);
  return undefined;
}

/** Like `readJson`, for files that hold an object: a list counts as spoilt. */
export function readRecord<T>(file: string, holds?: string): T | undefined {
  const content = readJson<T>(file, holds);
  if (!Array.isArray(content)) return content;
  leaveAlone(file, 'cannot be read', holds);
  return undefined;
}

/** Whether the file exists but cannot be read, or only in part. */
export const isUnreadable = (file: string): boolean => unread.has(file);

/** Warns the user once about a file that cannot be read. The next write keeps its content beside it. */
export function leaveAlone(file: string, reason: string, holds = 'what it holds'): void {
  if (!unread.has(file)) {
    const told = `${file} ${reason}. It is kept as it is, and work goes on without ${holds}.`;
    process.emitWarning(told, UNREADABLE_FILE);
  }
  unread.add(file);
}

/**
 * Like `readJson`, but parsed once: all callers share one object until the file changes, and must not change
 * it. `shape` mends what was spoilt in it.
 */
export function readKept<T extends object>(file: string, shape: (value: unknown) => T): T {
  const known = knownOf(file);
  if (known?.value) return known.value as T;
  const content = readJson(file);
  const value = shape(content);
  if (content) lastRead.set(file, { stamp: fileStamp(file), value });
  return value;
}

/** Replaces a file by `value`. Content that could not be read before is kept beside it. */
export function writeJson(file: string, value: object, { compact = false } = {}): void {
  const text = JSON.stringify(value, null, compact ? undefined : 2);
  replaceJson(file, text, { text });
}

/** Like `writeJson`, for a value whose text comes in pieces. From then on `readKept` gives this value. */
export function writeKept(file: string, value: object, pieces: Uint8Array[]): void {
  replaceJson(file, pieces, { value });
}

function replaceJson(
  file: string,
  content: string | Uint8Array[],
  known: { text: string } | { value: object },
) {
  const isReadable = knownOf(file) !== undefined || readJson(file) !== undefined;
  if (!isReadable || unread.has(file)) keepAside(file);
  writeWhole(file, content);
  lastRead.set(file, { stamp: fileStamp(file), ...known });
}

/**
 * Replaces any file: the content is written beside it, synced, then renamed. Only the computer's current user
 * may read it. Content that does not fit in memory comes in pieces.
 */
export function writeWhole(
  file: string,
  content: string | Uint8Array | Uint8Array[] | Generator<string>,
): void {
  // The user may have files of their own in this folder: the name must not be one of theirs.
  const fresh = `${file}.tarvo-new`;
  const handle = openSync(fresh, 'w', 0o600);
  try {
    if (Array.isArray(content)) writeTogether(handle, content);
    else if (typeof content === 'string' || content instanceof Uint8Array) writeFileSync(handle, content);
    else for (const piece of content) writeFileSync(handle, piece);
    fsyncSync(handle);
  } catch (error) {
    rmSync(fresh, { force: true });
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOSPC') throw new Error(DISK_FULL, { cause: error });
    throw code === 'EIO' ? new DiskTrouble(file, error) : error;
  } finally {
    closeSync(handle);
  }
  replace(fresh, file);
}

/** Writes all pieces at once, without joining them into a copy. */
function writeTogether(handle: number, pieces: Uint8Array[]): void {
  const size = pieces.reduce((sum, { length }) => sum + length, 0);
  if (writevSync(handle, pieces) < size) throw new Error(DISK_FULL);
}

/** Gives the present content, if there is any, a second name before something else takes the first. */
export function keepAside(file: string): void {
  unread.delete(file);
  if (!fileStamp(file)) return;
  const aside = `${file}.unreadable-${Date.now()}`;
  try {
    linkSync(file, aside);
  } catch {
    renameSync(file, aside);
  }
}

/** What was last read of the file, if the file has not changed since. */
function knownOf(file: string) {
  const known = lastRead.get(file);
  try {
    return known?.stamp === fileStamp(file) ? known : undefined;
  } catch {
    // The disk does not answer. Only this application writes these files, so what is known still holds.
    return known;
  }
}

/** The file's text; undefined when there is no such file. */
function readText(file: string): string | undefined {
  const known = knownOf(file);
  if (known?.text !== undefined) return known.text;
  return patiently(file, () => {
    const stamp = fileStamp(file);
    if (!stamp) return undefined;
    const text = readFileSync(file, 'utf8');
    lastRead.set(file, { stamp, text });
    return text;
  });
}

/** Tries again, since most trouble with a disk is over at once. */
function patiently<T>(file: string, read: () => T): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return read();
    } catch (error) {
      if (attempt === 3) throw new DiskTrouble(file, error);
      sleep(15);
    }
  }
}

function sleep(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/** A text that changes whenever the file does; empty for a missing file. */
export function fileStamp(file: string): string {
  const stat = statSync(file, { bigint: true, throwIfNoEntry: false });
  return stat ? `${stat.ino} ${stat.size} ${stat.mtimeNs}` : '';
}

/** Renames a file. Windows refuses while another program, say a virus scanner, has one of the two open. */
function replace(from: string, to: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (process.platform !== 'win32' || attempt === 20 || !/^(EPERM|EACCES|EBUSY)$/.test(code)) throw error;
      sleep(25);
    }
  }
}

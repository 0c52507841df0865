// Small files that are always replaced as a whole. If the process ends at any moment, the file contains
// either the old content or the new one. The content is cached until the file changes on disk.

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

/** Name of the process warnings about such files. Their text is for the user. */
export const UNREADABLE_FILE = 'UnreadableFile';

/** For `leaveAlone`, when only part of the file could be read. The next write contains only that part. */
export const PARTLY_READABLE = ['can only be read in part', 'the rest'] as const;

const DISK_FULL = 'The disk is full.';

/** The last content of each readable file: its text or, for `readKept`, its parsed value. */
const lastRead = new Map<string, { stamp: string; text?: string; value?: object }>();
/** Files that exist but could not be read completely. */
const unread = new Set<string>();

/**
 * The object or array in a file; undefined when the file is missing or damaged. Each call returns a new
 * object, which the caller may change. `holds` says what the user has lost. Throws `DiskTrouble` when the
 * disk does not respond and the content is not cached: a caller that treated the file as empty would
 * overwrite it.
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

/** Like `readJson`, for files that contain an object. An array counts as damaged. */
export function readRecord<T>(file: string, holds?: string): T | undefined {
  const content = readJson<T>(file, holds);
  if (!Array.isArray(content)) return content;
  leaveAlone(file, 'cannot be read', holds);
  return undefined;
}

/** Whether the file exists, but cannot be read completely. */
export const isUnreadable = (file: string): boolean => unread.has(file);

/**
 * Warns the user once about a file that cannot be read. The next write saves its content under another name.
 */
export function leaveAlone(file: string, reason: string, holds = 'what it holds'): void {
  if (!unread.has(file)) {
    const told = `${file} ${reason}. It is kept as it is, and work goes on without ${holds}.`;
    process.emitWarning(told, UNREADABLE_FILE);
  }
  unread.add(file);
}

/**
 * Like `readJson`, but parsed only once: all callers share one object until the file changes, and must not
 * change it. `shape` repairs damaged values.
 */
export function readKept<T extends object>(file: string, shape: (value: unknown) => T): T {
  const known = knownOf(file);
  if (known?.value) return known.value as T;
  const content = readJson(file);
  const value = shape(content);
  if (content) lastRead.set(file, { stamp: fileStamp(file), value });
  return value;
}

/** Replaces a file. If its content could not be read before, that is saved under another name. */
export function writeJson(file: string, value: object, { compact = false } = {}): void {
  const text = JSON.stringify(value, null, compact ? undefined : 2);
  replaceJson(file, text, { text });
}

/** Like `writeJson`, for a value whose text is given in pieces. After that, `readKept` returns this value. */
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
 * Replaces any file: the content is written to a temporary file, synced, then renamed. Only the current user
 * of the computer may read it. Content that does not fit in memory can be given in pieces.
 */
export function writeWhole(
  file: string,
  content: string | Uint8Array | Uint8Array[] | Generator<string>,
): void {
  // The user may have their own files in this folder, so the temporary name must not match one of them.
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

/** Writes all pieces at once, without joining them first. */
function writeTogether(handle: number, pieces: Uint8Array[]): void {
  const size = pieces.reduce((sum, { length }) => sum + length, 0);
  if (writevSync(handle, pieces) < size) throw new Error(DISK_FULL);
}

/** Saves the current content, if there is any, under another name before the file is replaced. */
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

/** The cached content of the file, if the file has not changed since. */
function knownOf(file: string) {
  const known = lastRead.get(file);
  try {
    return known?.stamp === fileStamp(file) ? known : undefined;
  } catch {
    // The disk does not respond. Only this application writes these files, so the cached content is still
    // correct.
    return known;
  }
}

/** The file's text; undefined when the file does not exist. */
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

/** Tries again, since most problems with a disk are over soon. */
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

/**
 * Renames a file. Windows refuses this while another program, such as a virus scanner, has one of the two
 * files open.
 */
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

// Small files that are replaced whole: whatever moment the process ends at, the old content or the
// new one is there. What was read stays in memory until the file changes on disk.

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
} from 'node:fs';

/** Name of the process's warnings about such files; their text is for the user. */
export const UNREADABLE_FILE = 'UnreadableFile';

/** Of files that can be read. `value` is there for those whose readers change nothing. */
const lastRead = new Map<string, { stamp: string; text: string; value?: object }>();
/** Files that somebody was told nothing about although they exist. */
const unread = new Set<string>();

/**
 * The object or list that a file holds; undefined when it is missing or unreadable. Every call gives
 * an object of its own, which the caller may change. `holds` says what the user misses.
 */
export function readJson<T>(file: string, holds?: string): T | undefined {
  const stamp = stampOf(file);
  if (!stamp) return undefined;
  try {
    const value = JSON.parse(readText(file, stamp));
    if (value && typeof value === 'object') return value;
  } catch {}
  lastRead.delete(file);
  leaveAlone(file, 'cannot be read', holds);
  return undefined;
}

/** Says so once, and keeps the content beside the file when something else is written to it. */
export function leaveAlone(file: string, reason: string, holds = 'what it holds'): void {
  if (!unread.has(file)) {
    const told = `${file} ${reason}. It is kept as it is, and work goes on without ${holds}.`;
    process.emitWarning(told, UNREADABLE_FILE);
  }
  unread.add(file);
}

/** The same, parsed once: one object for everybody until the file changes. Nobody may change it. */
export function readKept<T extends object>(file: string): Readonly<T> | undefined {
  const known = knownOf(file);
  if (known?.value) return known.value as T;
  const value = readJson<T>(file);
  const read = lastRead.get(file);
  if (value && read) read.value = value;
  return value;
}

/**
 * Replaces a file by `value`. Content that could not be read before is kept beside it. With `keep` the value
 * itself is what `readKept` gives from then on.
 */
export function writeJson(file: string, value: object, { compact = false, keep = false } = {}): void {
  const isReadable = knownOf(file) !== undefined || readJson(file) !== undefined;
  if (!isReadable || unread.has(file)) keepAside(file);
  const text = JSON.stringify(value, null, compact ? undefined : 2);
  writeWhole(file, text);
  lastRead.set(file, { stamp: stampOf(file), text, ...(keep && { value }) });
}

/**
 * Replaces any file: written beside it, synced, renamed. Only the user of this computer may read it.
 * Content that does not fit in memory comes in pieces.
 */
export function writeWhole(file: string, content: string | Uint8Array | Generator<string>): void {
  const fresh = `${file}.new`;
  const handle = openSync(fresh, 'w', 0o600);
  try {
    const pieces = typeof content === 'string' || content instanceof Uint8Array ? [content] : content;
    for (const piece of pieces) writeFileSync(handle, piece);
    fsyncSync(handle);
  } catch (error) {
    rmSync(fresh, { force: true });
    throw error;
  } finally {
    closeSync(handle);
  }
  replace(fresh, file);
}

/** Gives the present content, if there is any, a second name before something else takes the first. */
export function keepAside(file: string): void {
  unread.delete(file);
  if (!stampOf(file)) return;
  const aside = `${file}.unreadable-${Date.now()}`;
  try {
    linkSync(file, aside);
  } catch {
    renameSync(file, aside);
  }
}

/** What was read of the file, if that is still what it holds. */
function knownOf(file: string) {
  const known = lastRead.get(file);
  return known?.stamp === stampOf(file) ? known : undefined;
}

function readText(file: string, stamp: string): string {
  const known = lastRead.get(file);
  if (known?.stamp === stamp) return known.text;
  const text = readFileSync(file, 'utf8');
  lastRead.set(file, { stamp, text });
  return text;
}

/** Changes whenever the file does; empty for a missing one. */
function stampOf(file: string): string {
  const stat = statSync(file, { bigint: true, throwIfNoEntry: false });
  return stat ? `${stat.ino} ${stat.size} ${stat.mtimeNs}` : '';
}

/** Windows refuses while another program, a virus scanner say, has one of the two open. */
function replace(from: string, to: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (process.platform !== 'win32' || attempt === 20 || !/^(EPERM|EACCES|EBUSY)$/.test(code)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 25);
    }
  }
}

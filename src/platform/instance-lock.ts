// One running application for each data folder. A second start tells the first one and ends.

import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';

export interface InstanceLock {
  /** For an application that is about to end: whoever starts now waits for that in place of calling it. */
  hangUp(): void;
  release(): void;
}

/** Null when the application already runs on this folder; that one's `onSecondStart` has been called then. */
export async function takeInstanceLock(
  dataDir: string,
  onSecondStart: () => void,
): Promise<InstanceLock | null> {
  mkdirSync(dataDir, { recursive: true });
  try {
    // What lies in it is the user's alone, also where an earlier version left the folder open.
    chmodSync(dataDir, 0o700);
  } catch {
    // It belongs to somebody else, who lets the user write there.
  }
  const file = join(dataDir, 'instance.lock');
  let lock = lockFile(file);
  while (!lock) {
    if (await withAddress(dataDir, reachFirst)) return null;
    // It does not listen yet, or no longer.
    await pause(50);
    lock = lockFile(file);
  }
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.end();
    onSecondStart();
  });
  await withAddress(dataDir, async (address) => {
    if (process.platform !== 'win32') rmSync(address, { force: true }); // left by a crash
    server.listen(address);
    await once(server, 'listening');
  });
  server.unref();
  return {
    hangUp: () => void server.close(),
    release() {
      server.close();
      lock.close();
    },
  };
}

/** A lock that ends with the process, however it ends: SQLite knows how on every system. */
function lockFile(path: string): DatabaseSync | null {
  const database = new DatabaseSync(path);
  try {
    database.exec('BEGIN EXCLUSIVE');
    return database;
  } catch (error) {
    database.close();
    if ((error as { errcode?: number }).errcode === 5) return null; // SQLITE_BUSY
    throw error;
  }
}

async function reachFirst(address: string): Promise<boolean> {
  const socket = connect(address);
  const reached = await once(socket, 'connect').then(
    () => true,
    () => false,
  );
  socket.destroy();
  return reached;
}

/** A socket's address may have a hundred characters, a folder's path has no such limit: a link shortens it. */
async function withAddress<T>(dataDir: string, use: (address: string) => Promise<T>): Promise<T> {
  const folder = realpathSync(dataDir);
  if (process.platform === 'win32') {
    return use(`\\\\.\\pipe\\${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`);
  }
  const shortcut = mkdtempSync(join(tmpdir(), 'app-'));
  try {
    symlinkSync(folder, join(shortcut, 'd'));
    return await use(join(shortcut, 'd', 'instance.sock'));
  } finally {
    rmSync(shortcut, { recursive: true });
  }
}

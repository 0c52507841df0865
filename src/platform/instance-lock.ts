// Allows one running application for each data folder. A second start notifies the first one and ends.

import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';

export interface InstanceLock {
  /**
   * Call this when the application is about to end. A second start then waits for the end instead of
   * notifying it.
   */
  hangUp(): void;
  release(): void;
}

/** Null when the application is already running with this folder. Its `onSecondStart` was then called. */
export async function takeInstanceLock(
  dataDir: string,
  onSecondStart: () => void,
): Promise<InstanceLock | null> {
  mkdirSync(dataDir, { recursive: true });
  try {
    // Only this user may read the folder, even if an earlier version allowed it to others.
    chmodSync(dataDir, 0o700);
  } catch {
    // The folder belongs to another user, who allows writing there.
  }
  const file = join(dataDir, 'instance.lock');
  let lock = lockFile(file);
  while (!lock) {
    if (await withAddress(dataDir, reachFirst)) return null;
    // The first application is not listening yet, or is about to end.
    await pause(50);
    lock = lockFile(file);
  }
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.end();
    onSecondStart();
  });
  await withAddress(dataDir, async (address) => {
    if (process.platform !== 'win32') rmSync(address, { force: true }); // left behind by a crash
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

/** A lock that ends together with the process, in whatever way. SQLite has one that works on all systems. */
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

/**
 * Creates a link if the folder's path is too long, since the address of a socket is limited to about a
 * hundred characters.
 */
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

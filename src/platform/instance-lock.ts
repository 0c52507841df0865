// One running application for each data folder. A second start tells the first one and ends.

import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';

export interface InstanceLock {
  release(): Promise<void>;
}

/** Null when the application already runs on this folder; that one's `onSecondStart` has been called then. */
export async function takeInstanceLock(
  dataDir: string,
  onSecondStart: () => void,
): Promise<InstanceLock | null> {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 }); // what lies in it is the user's alone
  const lock = lockFile(join(dataDir, 'instance.lock'));
  if (!lock) {
    await withAddress(dataDir, tellFirst);
    return null;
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
  server.on('close', () => lock.close()); // the server also keeps the lock from being collected
  return {
    async release() {
      await once(server.close(), 'close');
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

async function tellFirst(address: string): Promise<void> {
  // The first one may hold the lock for a moment before it listens.
  for (let attempt = 0; attempt < 50; attempt++) {
    const socket = connect(address);
    const reached = await once(socket, 'connect').then(
      () => true,
      () => false,
    );
    socket.destroy();
    if (reached) return;
    await pause(50);
  }
}

/** A socket's address may have a hundred characters, a folder's path has no such limit: a link shortens it. */
async function withAddress(dataDir: string, use: (address: string) => Promise<void>): Promise<void> {
  const folder = realpathSync(dataDir);
  if (process.platform === 'win32') {
    return use(`\\\\.\\pipe\\${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`);
  }
  const shortcut = mkdtempSync(join(tmpdir(), 'app-'));
  try {
    symlinkSync(folder, join(shortcut, 'd'));
    await use(join(shortcut, 'd', 'instance.sock'));
  } finally {
    rmSync(shortcut, { recursive: true });
  }
}

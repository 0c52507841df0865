// A browser's profile belongs to one process at a time. After a crash of ours the old one may live on,
// and in any case its mark is still there.

import { readFileSync, readlinkSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** At SIGTERM the browser leaves in a hurry, and cookies of the last half minute are lost. */
export const POLITELY = 'SIGINT';
const END_MS = 10_000;

/** The process id at the end of the link with which a browser marks its profile as taken. */
export function profileOwner(profileDir: string): number | undefined {
  try {
    return Number(readlinkSync(join(profileDir, 'SingletonLock')).match(/-(\d+)$/)?.[1]) || undefined;
  } catch {
    return undefined;
  }
}

/**
 * Ends the browser that still runs on the profile and removes its mark, which after a change of the
 * computer's name would keep the next one from starting. Only for a profile that is ours alone.
 */
export async function freeProfile(profileDir: string): Promise<void> {
  for (const signal of [POLITELY, 'SIGKILL'] as const) {
    const pid = profileOwner(profileDir);
    // The number alone may belong to another program by now.
    if (!pid || !isRunning(pid) || !(await answers(join(profileDir, 'SingletonSocket')))) break;
    process.kill(pid, signal);
    const giveUpAt = Date.now() + END_MS;
    while (isRunning(pid) && Date.now() < giveUpAt) await pause(20);
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profileDir, name), { force: true });
  }
}

function isRunning(pid: number): boolean {
  try {
    // In a container an ended process may stay listed for good, without a command line.
    if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8') !== '';
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

function answers(socketPath: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(socketPath, () => {
      socket.destroy();
      resolve(true);
    });
    socket.once('error', () => resolve(false));
  });
}

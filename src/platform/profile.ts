// Only one process can use a browser's profile. After a crash of the application, the old browser may still
// be running, and in any case its lock file still exists.

import { readFileSync, readlinkSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** With SIGTERM, the browser exits too quickly and loses the cookies of the last half minute. */
export const QUIT_SIGNAL = 'SIGINT';
const END_MS = 10_000;

/** The process id in the lock file of a browser's profile. */
export function profileOwner(profileDir: string): number | undefined {
  try {
    return Number(readlinkSync(join(profileDir, 'SingletonLock')).match(/-(\d+)$/)?.[1]) || undefined;
  } catch {
    return undefined;
  }
}

/**
 * Ends the browser that is still using the profile, and removes its lock file. If the computer's name has
 * changed, the lock file would otherwise prevent a new start. Only for profiles that no other program uses.
 */
export async function freeProfile(profileDir: string): Promise<void> {
  for (const signal of [QUIT_SIGNAL, 'SIGKILL'] as const) {
    const pid = profileOwner(profileDir);
    // Another program may have the same process id by now.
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
    // In a container, an ended process may stay in the list for ever, without a command line.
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

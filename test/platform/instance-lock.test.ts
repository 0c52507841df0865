/*
 * Lets several starts of an application compete for the lock of one data folder: the first in a
 * child process, the later ones in the test itself. The child prints a line for each thing that
 * happens, and every `says.next()` waits for the next line, so the checks must keep the order of
 * the events.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test } from 'vitest';
import { takeInstanceLock } from '../../src/platform/platform.ts';
import { isClosedToOthers } from '../doubles/closed-to-others.ts';
import { temporaryFolder } from './temporary.ts';

test('a second start notifies the first instance, and a killed instance leaves no lock', async () => {
  // Longer than the address of a socket can be.
  const dataDir = join(temporaryFolder(), 'd'.repeat(100), 'e'.repeat(100));
  mkdirSync(dataDir, { recursive: true, mode: 0o755 });
  const child = spawn(process.execPath, [join(import.meta.dirname, 'first-instance.ts'), dataDir], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  const says = createInterface(child.stdout)[Symbol.asyncIterator]();
  expect((await says.next()).value).toBe('first');
  expect(isClosedToOthers(dataDir), 'an earlier version left it open to others').toBe(true);

  expect(await takeInstanceLock(dataDir, () => {})).toBeNull();
  expect((await says.next()).value).toBe('second start');

  // SIGKILL gives the child no chance to tidy up, so whatever it left in the folder must not stop
  // the next start.
  child.kill('SIGKILL');
  await once(child, 'exit');
  let told = 0;
  const lock = await takeInstanceLock(dataDir, () => told++);
  expect(lock).not.toBeNull();
  expect(await takeInstanceLock(dataDir, () => {})).toBeNull();
  await expect.poll(() => told).toBe(1);

  // From here on, another start gets neither the lock nor a refusal: it waits. Only `release`
  // settles it, and then with a lock and not with null.
  lock?.hangUp();
  let answered = false;
  const waiting = takeInstanceLock(dataDir, () => {}).finally(() => (answered = true));
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(answered).toBe(false);
  lock?.release();
  const next = await waiting;
  expect(next).not.toBeNull();
  next?.release();
});

/*
 * Gives a test its own folder, an open database and a clock that it sets itself. Cleaning up is
 * registered with onTestFinished, so these functions have to be called while a test is running.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { openOutreach } from '../../src/outreach/outreach.ts';

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-outreach-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export function temporaryOutreach(folder = temporaryFolder()) {
  const outreach = openOutreach(folder);
  // These hooks run in reverse order, so the database closes before its folder is deleted. Some
  // tests have closed it already by then.
  onTestFinished(outreach.close);
  return outreach;
}

/** Sets the clock of this test. It does not advance by itself. */
export function at(time: string | number | Date): void {
  if (!vi.isFakeTimers()) {
    // Only Date is replaced; real timers keep running, so asynchronous code does not hang.
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
  }
  vi.setSystemTime(time);
}

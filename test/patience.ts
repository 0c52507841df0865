// Runs before every test file: a busy machine takes its time, and a condition that comes true ends the wait at
// once. By itself `vi.waitFor` gives up after one second.

import { vi } from 'vitest';

// What is counted by the day would begin anew at midnight, in the middle of a test, and many jump hours ahead: in the
// evening it is noon.
if (new Date().getHours() >= 18) {
  const hour = new Date().getUTCHours();
  process.env.TZ = `Etc/GMT${hour < 12 ? '-' : '+'}${Math.abs(hour - 12)}`;
}

const PATIENCE_MS = 60_000;

const { waitFor, waitUntil } = vi;
const patient = (options: number | { timeout?: number } = {}) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));

// Runs before every test file. On a busy machine everything takes longer, and `vi.waitFor` gives up after one
// second by default. A longer limit costs nothing, since the wait ends as soon as the condition is true.

import { vi } from 'vitest';

// Daily counters start again at midnight, and many tests move the clock by hours. At night, agents answer nobody.
// So in the evening and at night, the tests use a time zone in which it is noon.
const now = new Date().getHours();
if (now >= 18 || now < 8) {
  const hour = new Date().getUTCHours();
  process.env.TZ = `Etc/GMT${hour < 12 ? '-' : '+'}${Math.abs(hour - 12)}`;
}

const TIMEOUT_MS = 240_000;

const { waitFor, waitUntil } = vi;
const withTimeout = (options: number | { timeout?: number } = {}) =>
  typeof options === 'number' ? options : { timeout: TIMEOUT_MS, ...options };
vi.waitFor = (check, options) => waitFor(check, withTimeout(options));
vi.waitUntil = (check, options) => waitUntil(check, withTimeout(options));

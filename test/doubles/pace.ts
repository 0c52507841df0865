// For starting the whole application with fast agents: `node --import ./test/doubles/pace.ts
// src/shell/main.ts`. Only the pauses between their steps and runs are shortened, to a twentieth or to the
// factor in `TARVO_PACE`. Jobs that run every minute, or some minutes after the sign-in, come sooner in the
// same way.

import { registerHooks } from 'node:module';
import type { TimerOptions } from 'node:timers';
import { setTimeout as pause } from 'node:timers/promises';

import { Cron as Clock } from 'croner';

export { setImmediate } from 'node:timers/promises';

const PACE = Number(process.env.TARVO_PACE || 0.05);
const SOON = (process.env.TARVO_SOON ?? '').split(',');

/**
 * A timer that can be aborted is not a pause but a time limit, which a slow computer must be able to meet.
 */
const LIMITS = Math.max(PACE, 0.1);

/**
 * Up to a second lies between two looks at a page that wait for something, in real time. Too many looks would
 * keep the processors busy.
 */
const LOOK_MS = 1000;

/** Replaces the function with this name in `node:timers/promises`. */
export function setTimeout<T>(ms = 0, value?: T, options?: TimerOptions): Promise<T | undefined> {
  return pause(ms * (options?.signal || ms <= LOOK_MS ? LIMITS : PACE), value, options);
}

/**
 * Replaces the `Cron` of timed jobs. Jobs that run every minute or half-minute run every few seconds, and so do those
 * whose times are in `TARVO_SOON`, separated by commas.
 */
export class Cron extends Clock {
  constructor(at: string, ...more: [{ unref: boolean }, () => void]) {
    const isFrequent = /^(\*|\*\/30 \*) \* \* \* \*$/.test(at) || SOON.includes(at);
    super(isFrequent && PACE < 0.5 ? `*/${Math.ceil(PACE * 60)} * * * * *` : at, ...more);
  }
}

const later = globalThis.setTimeout;
const isTimedJob = (ms = 0) => ms >= 60_000 && new Error().stack?.includes('/timed-jobs.ts');
const hasty = (run: () => void, ms?: number, ...more: []) =>
  later(run, isTimedJob(ms) ? (ms ?? 0) * PACE : ms, ...more);
globalThis.setTimeout = Object.defineProperties(
  hasty,
  Object.getOwnPropertyDescriptors(later),
) as typeof later;

registerHooks({
  resolve(specifier, context, next) {
    const ours = { url: import.meta.url, format: 'module-typescript', shortCircuit: true };
    if (specifier === 'croner' && context.parentURL?.endsWith('/src/shell/timed-jobs.ts')) return ours;
    const isAgents = /\/src\/(agents|sites|engine|email|messaging)\//.test(context.parentURL ?? '');
    return isAgents && specifier === 'node:timers/promises' ? ours : next(specifier, context);
  },
});

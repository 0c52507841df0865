// For a whole application whose agents should not take as long as people do:
// `node --import ./test/doubles/pace.ts src/shell/main.ts`. Only the pauses between their steps and
// between their runs shrink, to a twentieth or to the part that `TARVO_PACE` names; and what the application does
// by itself each minute, or some minutes after its start, comes as much sooner.

import { registerHooks } from 'node:module';
import type { TimerOptions } from 'node:timers';
import { setTimeout as pause } from 'node:timers/promises';

import { Cron as Clock } from 'croner';

export { setImmediate } from 'node:timers/promises';

const PACE = Number(process.env.TARVO_PACE || 0.05);

/** What can be called off is no pause but a limit, which a slow computer must be able to keep. */
const LIMITS = Math.max(PACE, 0.1);

/** In place of the function of this name in `node:timers/promises`. */
export function setTimeout<T>(ms = 0, value?: T, options?: TimerOptions): Promise<T | undefined> {
  return pause(ms * (options?.signal ? LIMITS : PACE), value, options);
}

/** In place of the one that timed jobs go by: what comes every minute or half of it comes every few seconds. */
export class Cron extends Clock {
  constructor(at: string, ...more: [{ unref: boolean }, () => void]) {
    const isFrequent = /^(\*|\*\/30 \*) \* \* \* \*$/.test(at);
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

// Times in which the agent leaves the site alone.

import { RateLimitError } from '../../browser/browser.ts';
import { isDailyLimit } from '../../generation/generation.ts';
import { MINUTE, type Ms, messageOf } from '../../shared/shared.ts';
import { accountRestsUntil, leftUntil } from '../common/common.ts';
import type { InstagramWork } from './settings.ts';
import { changeState, loadState, type State } from './state.ts';

/** After the site limited the account, or asked whether somebody is there. */
const REST_MS = 60 * MINUTE;
/** After a run that found nothing. */
const QUIET_MS = 45 * MINUTE;

/** What the site says in one task holds for whatever the agent wants to do there next. */
export async function heedInstagram<T>(
  { stateFile, ownAccount }: Pick<InstagramWork, 'stateFile' | 'ownAccount'>,
  task: () => Promise<T>,
): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (isObjection(error)) {
      changeState(stateFile, (state) => {
        state.rateLimitedUntil = Date.now() + REST_MS;
        state.restingAccount = ownAccount;
      });
    }
    throw error;
  }
}

/** The site wants less of the account, whatever failed over it. */
export function isObjection(error: unknown): boolean {
  if (isDailyLimit(error)) return false;
  return error instanceof RateLimitError || /challenge|rate.?limit/i.test(messageOf(error));
}

export function beginQuietTime(file: string): void {
  changeState(file, (state) => {
    state.quietUntil = Date.now() + QUIET_MS;
  });
}

export function endQuietTime(file: string): void {
  changeState(file, (state) => {
    state.quietUntil = 0;
  });
}

/** Also when the site said it to another agent of the account. */
export function cooldownOf(
  work: InstagramWork,
  options?: { force: boolean },
): ReturnType<typeof cycleCooldown> {
  const state = loadState(work.stateFile);
  const rateLimitedUntil = accountRestsUntil(work.store, work.agentId, state);
  return cycleCooldown({ ...state, rateLimitedUntil }, options);
}

/** Why no run searches now. The user's own wish shortens the quiet time, but not the rest that the site wants. */
export function cycleCooldown(
  { rateLimitedUntil, quietUntil }: Pick<State, 'rateLimitedUntil' | 'quietUntil'>,
  { force = false } = {},
): { until: Ms; reason: 'rate-limit' | 'no-results' } | undefined {
  if (leftUntil(rateLimitedUntil, REST_MS) > 0) return { until: rateLimitedUntil, reason: 'rate-limit' };
  return leftUntil(quietUntil, QUIET_MS) > 0 && !force
    ? { until: quietUntil, reason: 'no-results' }
    : undefined;
}

/** For the user. */
export function explainCooldown({ until, reason }: NonNullable<ReturnType<typeof cycleCooldown>>): string {
  const minutes = Math.ceil((until - Date.now()) / MINUTE);
  return reason === 'rate-limit'
    ? `Instagram limited or challenged browsing. Waiting ~${minutes} min before retrying.`
    : `Recently found nothing on-topic. Waiting ~${minutes} min before the next automatic search.`;
}

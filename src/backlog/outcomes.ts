// What becomes of a planned text that did not go out when its time came.

import type { Ms, ScheduledItem } from '../shared/shared.ts';
import type { Failure } from './outbox.ts';

const MOST_ATTEMPTS = 3;
/** An attempt that was given up has ended by then. */
const RETRY_MS = 5 * 60_000;
/** For a site that wants less from this account. */
const SLOW_DOWN_MS = 30 * 60_000;

/** What only the user can mend, or has decided. */
const FINAL = new Set([
  ...['login_required', 'other-account', 'withheld', 'nurture_stopped'],
  ...['already-answered', 'manual_owner_reply', 'suppressed'],
]);

export interface Outcome {
  item: ScheduledItem;
  /** For the log of the agent. */
  lines: string[];
}

/**
 * `item` is as it was before the attempt. `canFind` tells whether a text that may be out can be looked for:
 * only then is it tried again.
 */
export function afterFailure(
  item: ScheduledItem,
  failure: Failure,
  { label, canFind, now }: { label: string; canFind: boolean; now: Ms },
): Outcome {
  const { reason = '', error = 'unknown error', mayBeOut } = failure;
  const failed = { ...item, note: undefined, status: 'failed' as const, error };
  if (reason === 'daily_limit') return { item, lines: [`Scheduled ${label} held back. ${error}`] };
  if (reason === 'login_required') {
    return { item: failed, lines: [`Scheduled ${label} needs login: ${error}`] };
  }
  if (FINAL.has(reason)) return { item: failed, lines: [`Scheduled ${label} was not posted: ${error}`] };

  const later = (ms: Ms) => {
    const scheduledAt = now + ms;
    const again = new Date(scheduledAt).toLocaleTimeString();
    const note = `${error} Trying again at ${again}.`;
    return { waiting: { ...item, scheduledAt, note }, line: `Retrying ${label} at ${again}.` };
  };
  if (reason === 'rate-limited') {
    const { waiting, line } = later(SLOW_DOWN_MS);
    return { item: waiting, lines: [`Scheduled ${label} held back: ${error}`, line] };
  }

  const _attempts = (item._attempts ?? 0) + 1;
  const lines = [`Scheduled ${label} FAILED (attempt ${_attempts}/${MOST_ATTEMPTS}): ${error}`];
  if (mayBeOut || (item._firstAttemptAt && !canFind)) return { item: { ...failed, _attempts }, lines };
  if (_attempts >= MOST_ATTEMPTS) {
    lines.push(`Giving up on scheduled ${label} after ${_attempts} attempts — marking failed.`);
    return { item: { ...failed, _attempts }, lines };
  }
  const { waiting, line } = later(RETRY_MS);
  return { item: { ...waiting, _attempts }, lines: [...lines, line] };
}

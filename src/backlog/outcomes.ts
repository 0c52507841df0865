// Decides what happens to a planned text that could not be published at its time.

import { ACCOUNT_RESTS } from '../engine/engine.ts';
import { asSentence, DAY, MINUTE, type Ms, type ScheduledItem } from '../shared/shared.ts';
import type { Failure } from './outbox.ts';

const MAX_ATTEMPTS = 3;
/** Long enough for an attempt that timed out to have ended. */
const RETRY_MS = 5 * MINUTE;
/** How long to wait when it is not known how long the account rests. */
const SLOW_DOWN_MS = 30 * MINUTE;

/** Reasons that only the user can solve, or that the user decided on. */
const FINAL = new Set([
  'login_required',
  'other-account',
  'site-refused',
  'withheld',
  'already-answered',
  'manual_owner_reply',
  'suppressed',
  'stopped',
]);

/** These are decided without the site, or the site has said them. */
const CERTAIN = new Set([...FINAL, 'rate-limited', ACCOUNT_RESTS, 'on-hold', 'daily_limit']);

/** Whether the cause may be a missing network: a page that lacks something, or that asks for a login. */
export const mayBeOffline = ({ reason = '', mayBeOut }: Failure): boolean =>
  !mayBeOut && (!CERTAIN.has(reason) || reason === 'login_required');

export interface Outcome {
  item: ScheduledItem;
  /** Lines for the agent's log. */
  lines: string[];
}

/**
 * `item` is the state before the attempt. A text that may have been published is sent again only by the user.
 */
export function afterFailure(
  item: ScheduledItem,
  failure: Failure,
  { label, now, restEnds = now + SLOW_DOWN_MS }: { label: string; now: Ms; restEnds?: Ms },
): Outcome {
  const { reason = '', error = 'unknown error', mayBeOut } = failure;
  const failed = { ...item, note: undefined, status: 'failed' as const, error, reason };
  // Nothing to store: the agent's own limit is checked before every attempt, so the item just waits.
  if (reason === 'daily_limit' && failure.count !== undefined) {
    return { item, lines: [`Scheduled ${label} held back. ${error}`] };
  }
  if (reason === 'login_required') {
    return { item: failed, lines: [`Scheduled ${label} needs login: ${error}`] };
  }
  if (FINAL.has(reason)) return { item: failed, lines: [`Scheduled ${label} was not posted: ${error}`] };

  const waitUntil = (scheduledAt: Ms) => {
    const again = new Date(scheduledAt).toLocaleString();
    const note = `${asSentence(error)} Trying again at ${again}.`;
    // A limit of the account moves the text to a new day. After any other failure it counts as late.
    const _plannedFor = reason === 'daily_limit' ? undefined : (item._plannedFor ?? item.scheduledAt);
    return { waiting: { ...item, scheduledAt, note, _plannedFor }, line: `Retrying ${label} at ${again}.` };
  };
  // The site's own daily limit is not known, so the next try is at the same time tomorrow.
  const tomorrow = item.scheduledAt + (Math.floor((now - item.scheduledAt) / DAY) + 1) * DAY;
  const waits = {
    'rate-limited': restEnds,
    [ACCOUNT_RESTS]: restEnds,
    // The agent was paused while the text was being typed, or the user has opened the text.
    'on-hold': now + RETRY_MS,
    offline: now + RETRY_MS,
    daily_limit: tomorrow,
  }[reason];
  if (waits) {
    const { waiting, line } = waitUntil(waits);
    return { item: waiting, lines: [`Scheduled ${label} held back: ${error}`, line] };
  }

  const _attempts = (item._attempts ?? 0) + 1;
  const lines = [`Scheduled ${label} FAILED (attempt ${_attempts}/${MAX_ATTEMPTS}): ${error}`];
  if (mayBeOut) return { item: { ...failed, _attempts }, lines };
  if (_attempts >= MAX_ATTEMPTS) {
    lines.push(`Giving up on scheduled ${label} after ${_attempts} attempts — marking failed.`);
    return { item: { ...failed, _attempts }, lines };
  }
  const { waiting, line } = waitUntil(now + RETRY_MS);
  return { item: { ...waiting, _attempts }, lines: [...lines, line] };
}

// How long agents on feeds wait between two actions, and what prevents the next one.

import { ACCOUNT_RESTS, placeOfUnseen, type Work } from '../../engine/engine.ts';
import {
  DAY,
  type DraftType,
  type FeedConfig,
  type Iso,
  MINUTE,
  type Ms,
  todayKey,
} from '../../shared/shared.ts';
import { SendError } from '../../sites/sites.ts';

const COOLDOWN_MS = 2 * MINUTE;
/** The pause after a search that found nothing: the next one would find the same posts again. */
const QUIET_MS = 45 * MINUTE;

export const quietFromNow = (): Ms => Date.now() + QUIET_MS;

/** How many minutes are left until the agent searches again. */
export const quietMinutes = ({ quietUntil }: { quietUntil: Ms }): number =>
  Math.ceil(leftUntil(quietUntil, QUIET_MS) / MINUTE);

/** Why a run has to wait after the previous one; undefined if it may begin. */
export function cooldown({ lastActionAt }: { lastActionAt: Iso | null }): string | undefined {
  // Runs that follow each other closely look like a machine.
  const left = leftOf(COOLDOWN_MS, lastActionAt);
  return left > 0 ? `Cooldown: ${Math.round(left / 1000)}s remaining` : undefined;
}

/** Why no post is written now; undefined when one may be. */
export function postingPause(
  lastPostAt: Iso | null,
  { postIntervalMs, force }: FeedConfig,
): string | undefined {
  const minutes = force ? 0 : minutesToNextPost(postIntervalMs, lastPostAt);
  return minutes > 0 ? `Post pacing: ${minutes}min until next post` : undefined;
}

const EARLY_MS = 5 * MINUTE;

/**
 * A post leaves some minutes after its run has begun, or later if the run had to wait for the browser. The next run
 * comes on time, which is too early for its post by as much. So it need not wait for the last eighth, and a daily post
 * only for the next day.
 */
export function minutesToNextPost(intervalMs: Ms, lastPostAt: Iso | null): number {
  if (intervalMs === DAY && lastPostAt && todayKey(Date.parse(lastPostAt)) !== todayKey()) return 0;
  const left = leftOf(intervalMs, lastPostAt);
  return left > Math.max(EARLY_MS, intervalMs / 8) ? Math.round(left / MINUTE) : 0;
}

/**
 * Why no text could be sent now, whatever it says; undefined if one could. Check this before a search or a
 * draft, since those cost pages and calls of the model.
 */
export function blockReason(
  work: Pick<Work, 'gate' | 'ownAccount' | 'book' | 'platform' | 'emit'>,
  type: DraftType,
): string | undefined {
  try {
    work.gate.ask(type, work.ownAccount);
    return undefined;
  } catch (error) {
    if (!(error instanceof SendError)) throw error;
    const { message: reason, code } = error;
    const lookAt = code === ACCOUNT_RESTS ? placeOfUnseen(work) : undefined;
    if (lookAt) work.emit('held-back', { reason, lookAt });
    return reason;
  }
}

/**
 * How much is left of a pause that ends at `until`. If it is more than `longest`, the clock was set back in
 * the meantime, and the pause is over.
 */
function leftUntil(until: Ms, longest: Ms): Ms {
  const left = until - Date.now();
  return left > 0 && left <= longest ? left : 0;
}

/** How much is left of a pause that began at `since`. */
export function leftOf(ms: Ms, since: Iso | null | undefined): Ms {
  const gone = since ? Date.now() - Date.parse(since) : ms;
  // A time in the future means that the clock was set back.
  return gone >= 0 && gone < ms ? ms - gone : 0;
}

// Pauses on LinkedIn. Whenever the site objects to anything, all agents of the account stop automatically,
// each time for longer.

import { DAY, HOUR, type Ms, momentOf, type PauseClass } from '../shared/shared.ts';
import type { LinkedInPause, LinkedInSafetyState } from './linkedin-safety-file.ts';
import { isoTime } from './values.ts';

/** The length of each pause. If a pause of the same class is repeated, it gets the next length. */
const PAUSE_BACKOFF_MS: Record<PauseClass, Ms[]> = {
  throttle: [HOUR / 2, 2 * HOUR, 6 * HOUR],
  /** This class only stops invitations. */
  volume: [6 * HOUR, DAY],
  challenge: [6 * HOUR, DAY, 3 * DAY],
};
/** After this time without a pause of its class, the next one starts with the first length again. */
const STRIKE_MEMORY_MS = 14 * DAY;

const LONGEST_REASON = 300;

export function withPause(
  state: LinkedInSafetyState,
  pausedClass: PauseClass,
  reason: string,
): LinkedInSafetyState {
  const now = Date.now();
  const steps = PAUSE_BACKOFF_MS[pausedClass];
  const isRepeated =
    state.pauseStrikeClass === pausedClass && now - Date.parse(state.pauseStrikeAt ?? '') < STRIKE_MEMORY_MS;
  const strike = isRepeated ? Math.min(state.pauseStrikes + 1, steps.length - 1) : 0;
  const pause: LinkedInPause = {
    pausedReason: reason.slice(0, LONGEST_REASON) || 'LinkedIn safety pause',
    pausedAt: isoTime(now),
    pausedClass,
    pausedUntil: isoTime(now + steps[strike]),
  };
  return {
    ...state,
    ...pause,
    pauseStrikes: strike,
    pauseStrikeAt: isoTime(now),
    pauseStrikeClass: pausedClass,
    longerPause: longestBeyond(pause, [state, state.longerPause]),
  };
}

/** A longer pause must not end just because a shorter one begins: it is stored and continues afterwards. */
function longestBeyond(
  { pausedUntil }: LinkedInPause,
  pauses: (LinkedInPause | null | undefined)[],
): LinkedInPause | undefined {
  const endOf = (pause: LinkedInPause) => momentOf(pause.pausedUntil);
  const longer = pauses.filter((pause) => pause && (pause.pausedUntil ?? '') > (pausedUntil ?? ''));
  const [longest] = (longer as LinkedInPause[]).sort((one, other) => endOf(other) - endOf(one));
  if (!longest) return undefined;
  const { pausedReason, pausedAt, pausedClass, pausedUntil: end } = longest;
  return { pausedReason, pausedAt, pausedClass, pausedUntil: end };
}

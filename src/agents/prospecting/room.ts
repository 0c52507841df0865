// Decides whether a run may begin, and how many drafts it may add.

import { type AgentState, MINUTE, type Ms } from '../../shared/shared.ts';
import { leftOf } from '../common/common.ts';
import type { Prospecting } from './work.ts';

const COOLDOWN_MS = 5 * MINUTE;

/**
 * Why the agent does nothing at the moment, as a line for the user; undefined if it may begin. `restsUntil`
 * is the end of the rest that the site asked for, or 0.
 */
export function pauseNow(
  { lastActionAt }: Pick<AgentState, 'lastActionAt'>,
  { force }: { force: boolean },
  restsUntil: Ms = 0,
): string | undefined {
  const rest = restsUntil - Date.now();
  if (rest > 0) {
    return `Backing off after rate-limit signs — ${Math.round(rest / 60_000)}min remaining.`;
  }
  const cooldown = force ? 0 : leftOf(COOLDOWN_MS, lastActionAt);
  return cooldown > 0 ? `Cooldown: ${Math.round(cooldown / 1000)}s remaining` : undefined;
}

/** How many drafts this run may add to those that wait for the user. */
export function roomForDrafts({ config, people }: Pick<Prospecting, 'config' | 'people'>) {
  const { reviewDraftCap: cap, prospectsOverride, prospectsPerCycle } = config;
  const waiting = people.waiting();
  return {
    waiting,
    /** Why no draft may be added; undefined if some may, or if the user has just asked for people. */
    fullQueue:
      !prospectsOverride && waiting >= cap
        ? `${waiting} drafts already waiting for review (cap ${cap}). Pausing discovery until you work through them.`
        : undefined,
    target: prospectsOverride || Math.max(0, Math.min(prospectsPerCycle, cap - waiting)),
  };
}

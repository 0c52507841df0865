// Spaces out texts that the user sends all at once, as if a run were writing them. An account that posts
// eight comments within two minutes looks like a machine.

import { setTimeout as pause } from 'node:timers/promises';
import { type Agent, MINUTE, type Ms, platformChannel } from '../shared/shared.ts';

export const TEXT_SPACING_MS = MINUTE;

export interface Delay {
  until: Ms;
  over: Promise<unknown>;
}

export function createTextSpacing(spacingMs: Ms) {
  /**
   * When the next text may be sent on each site, which has one login. Measured by a clock that the user
   * cannot change.
   */
  const freeAt = new Map<string, number>();

  /** Undefined when the text can be sent at once. */
  return ({ platform }: Pick<Agent, 'platform'>): Delay | undefined => {
    const site = platformChannel(platform);
    const now = performance.now();
    const at = Math.max(now, freeAt.get(site) ?? 0);
    freeAt.set(site, at + spacingMs);
    const ms = Math.ceil(at - now);
    return ms > 0 ? { until: Date.now() + ms, over: pause(ms, undefined, { ref: false }) } : undefined;
  };
}

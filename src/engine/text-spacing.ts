// Spaces out texts that the user sends all at once, as if a run were writing them. An account that posts
// eight comments within two minutes looks like a machine.

import { type Agent, MINUTE, type Ms, platformChannel } from '../shared/shared.ts';

export const TEXT_SPACING_MS = MINUTE;

export interface TextTurn {
  /** When the text can leave at the earliest, unless that is now. */
  leavesAt?: Ms;
  /** How long it still has to wait. The one before it may leave late, and the time between them counts. */
  waitMs(): number;
  /** Call this when the text has left. */
  left(): void;
}

export function createTextSpacing(spacingMs: Ms) {
  /**
   * When the next text may be sent on each site, which has one login, and when the last one has left. Measured
   * by a clock that the user cannot change.
   */
  const sites = new Map<string, { freeAt: number; leftAt: number }>();

  return ({ platform }: Pick<Agent, 'platform'>): TextTurn => {
    const name = platformChannel(platform);
    const site = sites.get(name) ?? { freeAt: 0, leftAt: -Infinity };
    sites.set(name, site);
    const now = performance.now();
    const at = Math.max(now, site.freeAt, site.leftAt + spacingMs);
    site.freeAt = at + spacingMs;
    return {
      ...(at > now && { leavesAt: Date.now() + Math.ceil(at - now) }),
      waitMs: () => Math.max(at, site.leftAt + spacingMs) - performance.now(),
      left() {
        site.leftAt = performance.now();
      },
    };
  };
}

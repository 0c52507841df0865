// Spaces out texts that the user sends all at once, as if a run were writing them. An account that posts
// eight comments within two minutes looks like a machine.

import { setTimeout as pause } from 'node:timers/promises';
import { type Agent, MINUTE, type Ms, platformChannel } from '../shared/shared.ts';

export const TEXT_SPACING_MS = MINUTE;

export interface TextTurn {
  /** When the text can leave at the earliest, unless that is now. */
  leavesAt?: Ms;
  /** Resolves when the text may leave: some time after the one before it has left, however late that was. */
  begins?: Promise<void>;
  /** Call this in any case, also when the text has not left. */
  end(hasLeft: boolean): void;
}

interface Site {
  /** When a text may be sent that the user sends now. Measured by a clock that the user cannot change. */
  freeAt: number;
  /** When the last text has left. */
  leftAt: number;
  /** How many texts wait or are being sent. */
  open: number;
  /** Resolves when all of them have ended. */
  ended?: Promise<unknown>;
}

export function createTextSpacing(spacingMs: Ms) {
  /** Each site has one login. */
  const sites = new Map<string, Site>();

  return ({ platform }: Pick<Agent, 'platform'>): TextTurn => {
    const name = platformChannel(platform);
    const site: Site = sites.get(name) ?? { freeAt: 0, leftAt: -Infinity, open: 0 };
    sites.set(name, site);
    const now = performance.now();
    const at = Math.max(now, site.freeAt, site.leftAt + spacingMs);
    site.freeAt = at + spacingMs;

    const begin = async (before: Site['ended']) => {
      await before;
      const ms = Math.ceil(Math.max(at, site.leftAt + spacingMs) - performance.now());
      if (ms > 0) await pause(ms, undefined, { ref: false });
    };
    const begins = site.open > 0 || at > now ? begin(site.ended) : undefined;
    const { promise, resolve } = Promise.withResolvers<void>();
    site.open++;
    site.ended = Promise.all([site.ended, promise]);
    return {
      ...(at > now && { leavesAt: Date.now() + Math.ceil(at - now) }),
      begins,
      end(hasLeft) {
        site.open--;
        if (hasLeft) site.leftAt = performance.now();
        resolve();
      },
    };
  };
}

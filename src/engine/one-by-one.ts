// Texts that the user sends all at once leave an account one by one, as far apart as in a run: an account
// that comments eight times within two minutes is taken for a machine.

import { setTimeout as pause } from 'node:timers/promises';
import { type Agent, MINUTE, type Ms, platformChannel } from '../shared/shared.ts';

export const APART_MS = MINUTE;

export interface Delay {
  until: Ms;
  over: Promise<unknown>;
}

export function createOneByOne(apartMs: Ms) {
  /** When each site is free again, since each has one login. Measured on a clock that the user cannot set. */
  const freeAt = new Map<string, number>();

  /** Undefined when the text can leave at once. */
  return ({ platform }: Pick<Agent, 'platform'>): Delay | undefined => {
    const site = platformChannel(platform);
    const now = performance.now();
    const at = Math.max(now, freeAt.get(site) ?? 0);
    freeAt.set(site, at + apartMs);
    const ms = Math.ceil(at - now);
    return ms > 0 ? { until: Date.now() + ms, over: pause(ms, undefined, { ref: false }) } : undefined;
  };
}

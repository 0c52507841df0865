// Texts that the user sends at once leave an account one by one, as far apart as in a run: whoever comments eight times
// within two minutes is taken for a machine.

import { setTimeout as pause } from 'node:timers/promises';
import { type Agent, MINUTE, type Ms, platformChannel } from '../shared/shared.ts';

export const APART_MS = MINUTE;

export interface Delay {
  until: Ms;
  over: Promise<unknown>;
}

export function createOneByOne(apartMs: Ms) {
  /** By site, each of which has one login. On a clock that nobody sets. */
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

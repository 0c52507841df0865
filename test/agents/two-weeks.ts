// Two weeks of an agent in fast motion, among people who keep writing, with a user who reviews the queue each
// evening. People, posts and scores come from a random number generator with a fixed seed, so each run is the
// same.

import type { Page } from 'puppeteer-core';
import { vi } from 'vitest';
import { DAY, HOUR } from '../../src/shared/shared.ts';
import { hurryThroughDays } from '../doubles/hurry.ts';

const START = '2026-09-07T00:00:00Z';
const RUN_AT = 12;
export const RUNS_A_WEEK = 7;

export interface Life {
  /** Adds what people write between two runs. */
  talk(): void;
  run(): Promise<unknown>;
  /** How much the runs have produced so far. */
  brought(): number;
  /** The user reviews everything in the queue. */
  review?(): void;
}

let seed = 1;

/** Random numbers that are the same in each run. */
export function random(): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed / 2_147_483_647;
}
export const oneOf = (max: number): number => Math.floor(random() * max);

/** Returns what was produced in each of the two weeks. */
export async function liveTwoWeeks(page: Page, begin: () => Life): Promise<[number, number]> {
  seed = 1;
  hurryThroughDays(page, START);
  vi.spyOn(Math, 'random').mockImplementation(random);
  const life = begin();
  const start = Date.now();
  let first = 0;
  for (let day = 0; day < 14; day++) {
    if (day === 7) first = life.brought();
    vi.setSystemTime(start + day * DAY + RUN_AT * HOUR);
    life.talk();
    await life.run();
    life.review?.();
  }
  return [first, life.brought() - first];
}

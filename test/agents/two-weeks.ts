// Two weeks of an agent in fast time, among people who go on talking, with a user who works through the queue each
// evening. Nothing is left to chance: people, posts and scores come out of one row of numbers.

import type { Page } from 'puppeteer-core';
import { vi } from 'vitest';
import { DAY, HOUR } from '../../src/shared/shared.ts';
import { hurryThroughDays } from '../doubles/hurry.ts';

const START = '2026-09-07T00:00:00Z';
const RUN_AT = 12;
export const RUNS_A_WEEK = 7;

export interface Life {
  /** What people write between two runs. */
  talk(): void;
  run(): Promise<unknown>;
  /** What has come of the runs so far. */
  brought(): number;
  /** The user reviews everything that waits. */
  review?(): void;
}

let seed = 1;

/** The same numbers each time. */
export function random(): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed / 2_147_483_647;
}
export const oneOf = (most: number): number => Math.floor(random() * most);

/** Gives what each of the two weeks has brought. */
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

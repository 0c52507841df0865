// Times two ways to do the same thing.

import type { Page } from 'puppeteer-core';
import type { Measurement } from './bench/bench.ts';

export interface Comparison {
  /** How often each side runs in one round, for work that is too quick to time once. */
  times?: number;
  rounds?: number;
  goal?: number;
}

/** For a side whose result must be cleaned up, such as an open file. Cleaning up is not timed. */
interface Lasting {
  end?(): unknown;
}

/**
 * Gives the time that the fastest quarter of the rounds stays below: other work on the machine only ever
 * makes a round slower. The two sides take turns, so that it affects both.
 */
export async function compared(
  name: string,
  ours: () => unknown,
  theirs: () => unknown,
  { times = 1, rounds = 50, goal = 1.5 }: Comparison = {},
): Promise<Measurement> {
  const taken: [number[], number[]] = [[], []];
  const warmUp = Math.ceil(rounds / 5);
  for (let round = 0; round < warmUp + rounds; round++) {
    for (const [side, ask] of [ours, theirs].entries()) {
      const start = performance.now();
      let last: unknown;
      for (let i = 0; i < times; i++) last = await ask();
      const took = (performance.now() - start) / times;
      if (round >= warmUp) taken[side].push(took);
      await (last as Lasting | undefined)?.end?.();
    }
  }
  const [own, bare] = taken.map((values) => values.sort((a, b) => a - b)[Math.floor(values.length / 4)]);
  return { name, goal, ratio: own / bare, detail: `${own.toFixed(3)} ms beside ${bare.toFixed(3)} ms` };
}

/** What one page shows, without the scripts that have drawn it. */
export async function copyMarkup(from: Page, to: Page): Promise<void> {
  const markup = await from.$eval('#page', (page) => page.innerHTML);
  await to.evaluate((all) => {
    const page = document.getElementById('page') as HTMLElement;
    page.innerHTML = all;
  }, markup);
}

/** The simplest way to draw a part of such a page: letting the browser parse its markup. */
export const drawMarkup = (page: Page, selector: string): Promise<number> =>
  page.$eval(selector, (element) => {
    const all = element.innerHTML;
    element.innerHTML = '';
    element.innerHTML = all;
    return document.body.offsetHeight;
  });

/*
 * Tests the web search against a local double of DuckDuckGo: how results are read, how searches
 * are spaced, and how long it stays silent after a refusal. Pauses do not really happen: the
 * mocked timer notes their length in waits, and the clock stands still unless a test moves it.
 * Each searcher keeps its own turn and refusal, so a test uses one instance for all its steps.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createWebSearch } from '../../src/generation/generation.ts';
import { readResults } from '../../src/generation/research/web-search.ts';
import { type DuckDuckGoDouble, startDuckDuckGo } from '../doubles/search.ts';
import { ENDS, inThread } from '../doubles/thread.ts';

const waits: number[] = [];
vi.mock('node:timers/promises', () => ({ setTimeout: async (ms: number) => void waits.push(ms) }));

let duckDuckGo: DuckDuckGoDouble;
beforeEach(async () => {
  duckDuckGo = await startDuckDuckGo();
  // Emptied in place, because the mocked timer writes to this very array.
  waits.length = 0;
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000_000 });
});
afterEach(async () => {
  vi.useRealTimers();
  await duckDuckGo.close();
});

const searcher = (address = duckDuckGo.address) =>
  createWebSearch({ userAgent: () => 'Mozilla/5.0', address });

test('search results have plain texts and their real addresses', async () => {
  duckDuckGo.results = [
    {
      url: 'https://a.example/?a=1&b=2',
      title: '<b>Ada</b> &amp; Co&#x27;s tools',
      text: 'Made  by\n<b>Ada</b>',
    },
    { url: 'https://b.example/', title: 'Without a snippet' },
    { url: 'https://c.example/', title: 'Third', text: 'x' },
  ];
  expect(await searcher().search('"Ada" & Co', 2)).toEqual([
    { url: 'https://a.example/?a=1&b=2', title: "Ada & Co's tools", snippet: 'Made by Ada' },
    { url: 'https://b.example/', title: 'Without a snippet', snippet: '' },
  ]);
  expect(duckDuckGo.queries).toEqual(['"Ada" & Co']);
});

/**
 * Runs in a thread, so a parser that gets stuck can be ended from outside.
 */
const readInThread = inThread(
  new URL('../../src/generation/research/web-search.ts', import.meta.url),
  readResults,
);

test('half a megabyte of broken HTML does not keep the application busy', ENDS, async () => {
  expect(await readInThread('<a class="result__a" '.repeat(24_000), 5)).toEqual([]);
});

test('a search that is stopped while it waits for its turn sends no request', async () => {
  const { ask } = searcher();
  await ask('a');
  // The first search noted one wait and this one the second, so the callback stops it just after
  // its pause. Undefined tells this apart from an empty list of results.
  expect(await ask('b', 5, () => waits.length === 2)).toBeUndefined();
  expect(duckDuckGo.queries).toEqual(['a']);
});

test('there is a pause between searches, even if several start at once', async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  const { search } = searcher();
  await Promise.all([search('a'), search('b'), search('c')]);
  // With random fixed at 0.5 the gap is 3250 milliseconds, and the third search waits for two
  // gaps.
  expect(waits).toEqual([0, 3250, 6500]);
  vi.setSystemTime(Date.now() + 60_000);
  await search('d');
  expect(waits.at(-1)).toBe(0);
});

test('after a question for robots there is silence for a quarter of an hour', async () => {
  const { search, isRefused } = searcher();
  duckDuckGo.suspicious = true;
  expect(await search('a')).toEqual([]);
  duckDuckGo.suspicious = false;
  duckDuckGo.results = [{ url: 'https://a.example/', title: 'A' }];
  vi.setSystemTime(Date.now() + 14 * 60_000);
  expect([isRefused(), await search('b')]).toEqual([true, []]);
  vi.setSystemTime(Date.now() + 60_000);
  // 14 and 1 minutes make 15, and the silence is over. "b" never reached the service.
  expect([isRefused(), (await search('c')).length]).toEqual([false, 1]);
  expect(duckDuckGo.queries).toEqual(['a', 'c']);
});

test('a service that cannot be reached has no results', async () => {
  const { search, isRefused } = searcher('http://127.0.0.1:1/html/');
  // A failed connection is no refusal, so the next search may try at once.
  expect([await search('a'), isRefused()]).toEqual([[], false]);
});

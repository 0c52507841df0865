import { beforeEach, expect, test, vi } from 'vitest';
import { followRequests, isComplete } from '../../src/sites/requests.ts';
import type { Site } from '../doubles/sites.ts';
import { type OpenSite, openSite } from './open-site.ts';

let setup: OpenSite;
beforeEach(async () => {
  const site: Site = ({ url }) => (url.pathname === '/never' ? new Promise(() => {}) : '<h1>Hello</h1>');
  const session = () => ({ name: 'session', value: 'ada', domain: 'one.example' });
  setup = await openSite({ site, session }, 'one.example', 'other.example');
  followRequests(setup.page);
  await setup.page.goto('https://one.example/');
  return () => setup[Symbol.asyncDispose]();
});

const ask = () => void fetch('/never').catch(() => {});
/** Whether the page counts as complete this long after its last request. */
async function isCompleteAfter(ms: number): Promise<boolean> {
  const { open } = followRequests(setup.page);
  await vi.waitFor(() => expect(open.size).toBe(1), 10_000);
  const [since] = open.values();
  const clock = vi.spyOn(Date, 'now').mockReturnValue(since + ms);
  const answer = await isComplete(setup.page, { ms: 0 });
  clock.mockRestore();
  return answer;
}

test('requests of a page that was left do not make the next page look incomplete', async () => {
  const { page } = setup;
  for (const site of ['one', 'other', 'one']) {
    await page.evaluate(ask);
    await page.goto(`https://${site}.example/`);
  }
  await vi.waitFor(() => expect(followRequests(page).open.size).toBe(0), 10_000);
  expect(await isComplete(page, { ms: 20_000 })).toBe(true);
});

test('a page waits for its requests, also after its address changed, but not for endless ones', async () => {
  await setup.page.evaluate(ask);
  await setup.page.evaluate(() => history.pushState({}, '', '/chat'));
  expect([await isCompleteAfter(4000), await isCompleteAfter(6000)]).toEqual([false, true]);
});

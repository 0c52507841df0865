/*
 * Checks how the tracker of open requests decides that a page is complete, using a site double
 * whose `/never` address stays unanswered. Tracking starts before the first navigation, and the
 * helpers read its map of open requests, whose values are start times. The last test opens X
 * instead and waits in real time, because the timers are not replaced here.
 */
import { setTimeout } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { openPage, scanConversation } from '../../src/sites/own-posts/reading.ts';
import { followRequests, isComplete } from '../../src/sites/requests.ts';
import type { Site } from '../doubles/sites.ts';
import { type OpenSite, openSite } from './open-site.ts';
import { openX } from './x-setup.ts';

let setup: OpenSite;
beforeEach(async () => {
  const site: Site = ({ url }) => (url.pathname === '/never' ? new Promise(() => {}) : '<h1>Hello</h1>');
  const session = () => ({ name: 'session', value: 'ada', domain: 'one.example' });
  setup = await openSite({ site, session }, 'one.example', 'other.example');
  followRequests(setup.page);
  await setup.page.goto('https://one.example/');
  return () => setup[Symbol.asyncDispose]();
});

/**
 * `void` keeps `evaluate` from waiting for a fetch that never ends, and the `catch` takes the
 * rejection that follows when the page is left.
 */
const ask = () => void fetch('/never').catch(() => {});
/** Whether the page counts as complete this long after its last request. */
async function isCompleteAfter(ms: number): Promise<boolean> {
  // A second call for the same page must return the existing records, since the request was sent
  // before this line.
  const { open } = followRequests(setup.page);
  await vi.waitFor(() => expect(open.size).toBe(1));
  const [since] = open.values();
  // Freezes the clock relative to the request's start, so no real seconds pass. An age of 4000 ms
  // still blocks completeness and 6000 ms no longer does.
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
  await vi.waitFor(() => expect(followRequests(page).open.size).toBe(0));
  expect(await isComplete(page, { ms: 20_000 })).toBe(true);
});

test('a page waits for its requests, also after its address changed, but not for endless ones', async () => {
  await setup.page.evaluate(ask);
  await setup.page.evaluate(() => history.pushState({}, '', '/chat'));
  expect([await isCompleteAfter(4000), await isCompleteAfter(6000)]).toEqual([false, true]);
});

test('the answers to a post are all read, even if the site takes its time for them', async () => {
  const site = await openX();
  await using _ = site;
  const { x, page } = site;
  const [{ id }] = x.write('- mila, 1h ago: How did you find your first customers?');
  for (const author of [...Array(11).fill('otto'), 'ada']) x.post(author, 'Through a friend.', id);
  const { site: answer } = x;
  const more = Promise.withResolvers<void>();
  // Delays just the requests with `from`, and reports their arrival before the pause, so that the
  // scan below begins while that answer is still outstanding. Ada's reply comes after eleven
  // others.
  x.site = async (request) => {
    if (request.url.searchParams.has('from')) {
      more.resolve();
      await setTimeout(1500);
    }
    return answer(request);
  };
  const postUrl = `https://x.com/mila/status/${id}`;
  await openPage(page, 'twitter', postUrl);
  await page.evaluate(() => scrollBy(0, 9999));
  await more.promise;
  const read = await scanConversation(page, { platform: 'twitter', postUrl, handle: 'ada' });
  expect(read).toMatchObject({ isAnswered: true });
});

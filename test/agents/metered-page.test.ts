/*
 * Checks that a wrapped page counts what agents load and refuses to go on when a budget is used up
 * or the account has to rest. One X setup is opened for the whole suite, while each test makes its
 * own outreach, so counters and rests do not leak from one test to the next. The switches in
 * x.trouble do live on the shared setup, so a test that turns one on has to turn it off again.
 * Site functions work through the wrapped page, and their refusals surface as rejected calls.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { meteredPage } from '../../src/agents/common/common.ts';
import { x as site } from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { openX, type Setup } from '../sites/x-setup.ts';
import { xAgent } from './x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

let setup: Setup;
beforeAll(async () => {
  setup = await openX('- mila, 1h ago: How did you find your first customers? Nobody pays so far.');
});
// If openX fails, setup is still undefined here. The optional chaining then keeps the teardown
// from adding a second error that hides the first.
afterAll(() => setup?.[Symbol.asyncDispose]());
beforeEach(() => hurry(setup.page));

const RESTING = 'X account is backing off after rate-limit signs';

test('loads and scrolls count towards the page limits of the run and the day, reading does not', async () => {
  const outreach = temporaryOutreach();
  const store = outreach.xRelationships();
  const open = (run: number, day: number) =>
    meteredPage(setup.page, {
      book: outreach.accountBook,
      account: '@Ada',
      budget: outreach.pageBudget({ site: 'x', account: 'ada', run, day }),
    });
  const page = open(5, 80);
  await site.navigate(page, site.homeUrl);
  await site.readTweets(page);
  expect(store.budget('ada').pages).toBe(1);
  await site.readHomeTimeline(page, 'ada', 3); // a load and three scrolls
  await expect(site.navigate(page, site.homeUrl)).rejects.toThrow('Research budget for this run reached');
  // The new run has 9 pages left, so only the day can refuse: the 1 + 4 pages from above are
  // already more than its limit of 4.
  await expect(site.navigate(open(9, 4), site.homeUrl)).rejects.toThrow('Daily DM research budget reached');
  store.charge('ada', 70, 70 - store.budget('ada').pages);
  await expect(site.navigate(open(9, 80), site.homeUrl)).rejects.toThrow('Daily DM research budget reached');
});

test('after a rate limit, all agents of the account rest, and nothing is lost', async () => {
  const { x, page } = setup;
  const outreach = temporaryOutreach();
  x.trouble.tooManyRequests = true;
  const own = meteredPage(page, { book: outreach.accountBook, account: 'ada' });
  await expect(site.navigate(own, site.homeUrl)).rejects.toThrow('Rate limited by twitter');
  // The site answers normally again from here, so the next refusal can only come from the rest
  // noted in the account book.
  x.trouble.tooManyRequests = false;
  await expect(site.navigate(own, site.homeUrl)).rejects.toThrow(RESTING);

  const agent = xAgent(setup, {}, { outreach });
  await agent.run();
  expect(agent.lines()).toEqual([expect.stringContaining('X wants less of this account')]);
  await expect(agent.find()).rejects.toThrow(RESTING);
  // The bare page is not metered, so this load goes through although the account rests.
  await site.openHome(page);
  const [{ id, author }] = x.posts;
  const item = {
    id: 'draft',
    type: 'reply' as const,
    content: 'Ask.',
    context: { tweetUrl: site.postUrl(author, id) },
  };
  expect(await agent.publish(item)).toEqual({
    ok: false,
    error: expect.stringContaining('X wants less of this account'),
    reason: 'account-rests',
  });
  // The refusal comes before any attempt is recorded. The draft therefore does not look like one
  // that may have been sent.
  expect(agent.book.attemptAt(item.id)).toBeUndefined();
});

test('a rate limit during a search for drafts also applies to the other agents of the account', async () => {
  const outreach = temporaryOutreach();
  setup.x.trouble.tooManyRequests = true;
  await expect(xAgent(setup, {}, { outreach }).find()).rejects.toThrow();
  setup.x.trouble.tooManyRequests = false;
  expect(outreach.accountBook.restOf('twitter', 'ada', ['limit'])).toBeDefined();
});

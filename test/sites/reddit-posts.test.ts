import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { HOUR } from '../../src/shared/shared.ts';
import { reddit as site } from '../../src/sites/sites.ts';
import { drawLate, hurry } from '../doubles/hurry.ts';
import { openReddit, type Setup } from './reddit-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

let setup: Setup;
beforeAll(async () => {
  setup = await openReddit();
});
afterAll(() => setup?.[Symbol.asyncDispose]());
beforeEach(async () => {
  hurry(setup.page);
  setup.reddit.trouble = {};
  // Empties the array in place, so whoever else holds it sees the same empty list.
  setup.reddit.posts.length = 0;
  await setup.logIn();
});

// A rule without a name is dropped. Names are trimmed but keep their inner spaces, while a
// description is also joined to one line: " To\n all " becomes "To all". Of 31 rules, 30 remain.
// An empty list still counts as loaded; an answer without any list does not.
test.each<[payload: unknown, reading: object]>([
  [{ rules: [] }, { loaded: true, rules: [] }],
  [
    { rules: [{ description: 'ok' }, { short_name: 'Be  kind ', description: ' To\n all ' }] },
    { rules: ['Be  kind: To all'] },
  ],
  [{ rules: Array(31).fill({ short_name: 'Be kind' }) }, { rules: Array(30).fill('Be kind: ') }],
  [{ rules: [null, 1], site_rules: ['Spam', ' ', null] }, { siteRules: ['Reddit site rule: Spam'] }],
  [{ reason: 'private' }, { loaded: false }],
  [null, { loaded: false }],
])('the rules %j are read as %j', (payload, reading) => {
  expect(site.parseRulesPayload(JSON.stringify(payload))).toMatchObject(reading);
});

test('rules are read from the pages if the site refuses the list', async () => {
  setup.reddit.trouble.hidesRules = true;
  expect(await site.scrapeRules(setup.page, 'SaaS')).toMatchObject({
    loaded: true,
    rulesSource: 'rules_page',
    rules: expect.arrayContaining([expect.stringContaining('Say when it is yours')]),
  });
  // Neither the list nor the pages give rules for this name, so the result says unavailable
  // instead of claiming that there are none.
  expect(await site.scrapeRules(setup.page, 'nowhere')).toMatchObject({
    loaded: false,
    rulesSource: 'unavailable',
  });
});

test('a post replaces unsent text in the editor, and is not confused with an older one of the same title', async () => {
  const { page, reddit } = setup;
  const title = 'How late is too late?';
  // Two older posts with the same title, one in another subreddit and one in the right one, both
  // from 9 hours ago. With a limit of one HOUR, neither may pass for the new post.
  reddit.write(
    `## ${title}\nr/startups by ada, 9h ago, 1 points\n\nElsewhere\n\n## ${title}\nr/SaaS by ada, 9h ago, 1 points\n\nOld\n`,
  );
  const post = { subreddit: 'SaaS', title, body: 'First line\n\nSecond line' };
  const find = (since: number) => site.findRecentOwnPost(page, 'u/ada', post, since);
  const since = Date.now() - HOUR;
  expect(await find(since)).toBe('not-there');

  // The release fails, so this attempt must leave no post behind; the count further down confirms
  // it.
  const refused = { text: '', release: async () => Promise.reject(new Error('Not now')) };
  await expect(site.submitPost(page, post, refused)).rejects.toThrow('Not now');
  // localStorage belongs to the origin of the open page, so the page has to be on Reddit before
  // the draft can be stored.
  await page.goto('https://www.reddit.com/r/SaaS/submit/?type=TEXT');
  await page.evaluate(() => {
    localStorage.setItem('post:SaaS', JSON.stringify({ title: 'Left', text: 'Left behind' }));
  });
  const url = await site.submitPost(page, post, { text: '', release: async () => {} });
  // The text must equal the body exactly; anything of "Left behind" in it would show that the
  // draft was not replaced.
  expect(reddit.posts.at(-1)).toMatchObject({ title, text: post.body, author: 'ada' });
  // Two older posts and the new one make three, so the refused attempt added nothing.
  expect(reddit.posts).toHaveLength(3);
  expect(await find(since)).toEqual({ postUrl: url });
});

test('the reason that Reddit gives against a post is reported, and the post counts as refused', async () => {
  const post = { subreddit: 'startups', title: 'How late is too late?', body: 'Nobody knows.' };
  await expect(
    site.submitPost(setup.page, post, { text: '', release: async () => {} }),
  ).rejects.toMatchObject({
    message: 'Reddit did not take the post: "Your post must contain post flair."',
    isRefused: true,
  });
  expect(setup.reddit.posts).toEqual([]);
});

test('a flair is selected as soon as its list accepts clicks', async () => {
  const { page, reddit } = setup;
  // The script runs in each document loaded from now on, before the page's own scripts. It
  // swallows clicks on an option until one frame after the picker was clicked, like a list that is
  // drawn before it reacts.
  const { identifier } = await page.evaluateOnNewDocument(() => {
    let isReady = false;
    const swallow = (event: Event) => {
      // The first entry of composedPath is the element really clicked; event.target would name
      // only the host of its shadow root here.
      const [clicked] = event.composedPath() as HTMLElement[];
      if (clicked.matches('[data-picker]')) requestAnimationFrame(() => (isReady = true));
      else if (clicked.matches('[role="option"]') && !isReady) event.stopPropagation();
    };
    // Listening on the window in the capture phase comes before the handlers of the page, so a
    // click stopped here does not reach them.
    addEventListener('click', swallow, true);
  });
  // The page is shared, so the script has to go even if the test fails; otherwise it would disturb
  // the tests that follow.
  onTestFinished(() => page.removeScriptToEvaluateOnNewDocument(identifier));
  const post = { subreddit: 'startups', title: 'Who pays?', body: 'Nobody knows.', flairName: 'Question' };
  await site.submitPost(page, post, { text: '', release: async () => {} });
  expect(reddit.posts).toMatchObject([{ flair: 'Question' }]);
});

test('a post with a flair is written in a slow editor, and found on a slow profile', async () => {
  const { page, reddit } = setup;
  const title = 'How late is too late?';
  const post = { subreddit: 'startups', title, body: 'Nobody knows.', flairName: 'Question' };
  await drawLate(page, 'main');
  const { identifier } = await page.evaluateOnNewDocument(() => {
    const wait = async (event: Event) => {
      const [picker] = event.composedPath() as HTMLElement[];
      // The mark lets the second click, made by the script itself below, pass to the page. Without
      // it the picker would wait forever.
      if (!picker.matches('[data-picker]') || picker.dataset.waited) return;
      picker.dataset.waited = 'yes';
      // Has to happen before the first await: afterwards the click would already have reached the
      // page.
      event.stopImmediatePropagation();
      // Waits for three draw-late events, one after another, and only then repeats the click.
      for (const _ of Array(3))
        await new Promise((come) => addEventListener('draw-late', come, { once: true }));
      picker.click();
    };
    addEventListener('click', wait, true);
  });
  const url = await site.submitPost(page, post, { text: '', release: async () => {} });
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  expect(reddit.posts.at(-1)).toMatchObject({ title, flair: 'Question' });
  // A limit of 0 admits a post of any age, and the plain name ada works as well as u/ada above.
  expect(await site.findRecentOwnPost(page, 'ada', post, 0)).toEqual({ postUrl: url });
});

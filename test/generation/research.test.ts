/*
 * Runs web research in a launched browser against locally served sites and doubles of the model
 * and the ordinary search. fetchTrendingContext takes stories from a news page, lets the model
 * pick one, opens it and asks for notes; when one of these steps yields nothing, it turns to the
 * ordinary search, and deep tells which way was taken. Browser and sites are shared by all tests,
 * while the doubles and the news are renewed before each. The tests at the end cover the making of
 * a query and the safe search filter.
 */
import type { Browser } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  createLlm,
  createWebResearch,
  createWebSearch,
  isSafeQuery,
  providerEndpoints,
} from '../../src/generation/generation.ts';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { json, type LlmDouble, type ModelRequest, startLlm } from '../doubles/llm.ts';
import { type DuckDuckGoDouble, newsPage, type Result, startDuckDuckGo } from '../doubles/search.ts';
import { type Sites, serveSites } from '../doubles/sites.ts';

const story = (n: number): Result => ({ url: `https://daily.example/${n}`, title: `Story ${n}` });
/**
 * The menu stands outside main, so a test can tell whether the page text given to the model begins
 * with the article.
 */
const article = (n: number) =>
  `<nav>Menu</nav><main><h1>Story ${n}</h1><p>${'The mayor opened a bridge. '.repeat(40)}</p></main>`;

let browser: Browser;
let sites: Sites;
let news: { day: string; week: string };
beforeAll(async () => {
  // The handlers read news on each request, so a test can swap the pages while the server runs.
  // 'qdr:d' selects today's page, and a search without it gets the week's.
  sites = await serveSites({
    'google.com': ({ url }) => (url.searchParams.get('tbs') === 'qdr:d' ? news.day : news.week),
    'daily.example': ({ url }) =>
      url.pathname === '/404' ? undefined : article(Number(url.pathname.slice(1))),
  });
  // The sites must be up first, since the browser's arguments come from them.
  browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
});
afterAll(async () => {
  await browser.close();
  await sites.close();
});

let models: LlmDouble;
let duckDuckGo: DuckDuckGoDouble;
beforeEach(async () => {
  [models, duckDuckGo] = await Promise.all([startLlm(answers()), startDuckDuckGo()]);
  duckDuckGo.results = [{ url: 'https://old.example/', title: 'Bridges', text: 'A history' }];
  news = { day: newsPage([story(1), story(2)]), week: newsPage([story(7)]) };
});
afterEach(async () => {
  // The browser outlives the test, so a tab that research leaves open would pile up. This also
  // holds for the tests in which an article cannot be loaded.
  expect(await browser.pages()).toHaveLength(1);
  await Promise.all([models.close(), duckDuckGo.close()]);
});

/** The model's answers: which item it picks, and its notes about an article and about search results. */
function answers({
  pick = 0,
  notes = 'A bridge was opened.',
  results = { summary: 'Old news', source: 1 },
} = {}) {
  // Tells the requests apart by the wording of the system prompt, so rewording 'Pick' or
  // '"source"' in the prompts sends the wrong answer here.
  return ({ system }: ModelRequest) => {
    if (system.startsWith('Pick')) return JSON.stringify({ pick });
    return system.includes('"source"') ? JSON.stringify(results) : notes;
  };
}

const config = { provider: 'openai', apiKey: 'k' };
function research() {
  const options = { onSessionExpired() {}, endpoints: providerEndpoints(models.url) };
  const search = createWebSearch({ userAgent: () => 'Mozilla/5.0', address: duckDuckGo.address });
  return createWebResearch({ chat: createLlm({} as never, options).chatFor('linkedin-comment'), search });
}
const find = (excluded: string[] = []) =>
  research().fetchTrendingContext(browser, 'bridges', config, excluded);

test('the article that the model chooses is read and summarised', async () => {
  models.answer = answers({ pick: 1 });
  // Story 1 is excluded, so the model sees story 2 as [0] and story 3 as [1], and pick 1 means
  // story 3. Applied to the unfiltered list, the same index would give story 2.
  news.day = newsPage([story(1), story(2), story(3), story(2)], { indirect: true });
  expect(await find(['https://daily.example/1'])).toEqual({
    summary: 'A bridge was opened.',
    url: 'https://daily.example/3',
    title: 'Story 3',
    deep: true,
  });
  const [choice, notes] = models.requests.map(({ user }) => user);
  expect(choice).toMatch(/<material[^>]*>\n\[0\] The Daily Story 2 3 hours ago\n\[1\] .*Story 3/);
  // The title comes first, then the page text, which starts with the heading. The word 'Menu' in
  // between would break the match.
  expect(notes).toMatch(/<material[^>]*>\nStory 3\n\nStory 3 The mayor/);
  expect(duckDuckGo.queries).toEqual([]);
});

test('without news today, those of the week are used', async () => {
  news.day = newsPage([]);
  expect(await find()).toMatchObject({ title: 'Story 7', deep: true });
});

/**
 * Both pages are blank, unlike a news page without stories, so the fallback must cope with a page
 * that has no news markup.
 */
const noNews = () => {
  news = { day: '', week: '' };
};
test.each<[string, () => void]>([
  [
    'the model selects no article',
    () => {
      models.answer = answers({ pick: -1 });
    },
  ],
  [
    'the article is only a cookie notice',
    () => {
      // NONE counts as a refusal even when an explanation follows it.
      models.answer = answers({ notes: 'NONE. This asks for consent to cookies.' });
    },
  ],
  [
    'the article is gone',
    () => {
      news.day = newsPage([{ url: 'https://daily.example/404', title: 'Gone' }]);
    },
  ],
  [
    'the site cannot be reached',
    () => {
      // No site is served under this host, so loading fails outright instead of returning a page.
      news.day = newsPage([{ url: 'https://gone.example/', title: 'Gone' }]);
    },
  ],
  ['Google refuses', noNews],
])('when %s, an ordinary search is used', async (_reason, prepare) => {
  // Runs after beforeEach, so it overrides the default answers and news.
  prepare();
  expect(await find()).toEqual({
    summary: 'Old news',
    url: 'https://old.example/',
    title: 'Bridges',
    deep: false,
  });
  expect(duckDuckGo.queries).toEqual(['bridges']);
});

test('when every article of today is already known, an ordinary search is used', async () => {
  // The week's page still offers story 7, yet the ordinary search is expected: the week helps when
  // today has no stories, not when they are all excluded.
  expect(await find([story(1).url, story(2).url])).toMatchObject({ title: 'Bridges', deep: false });
});

test('a search result without a source still gives a summary, and no results give nothing', async () => {
  noNews();
  // Sources count from 1, so 0 means none: the summary is kept and url and title stay empty.
  models.answer = answers({ results: { summary: 'Old news', source: 0 } });
  expect(await find()).toEqual({ summary: 'Old news', url: '', title: '', deep: false });
  // The only search result is excluded, which leaves nothing to summarise.
  expect(await find(['https://old.example/'])).toBeNull();
  models.answer = () => json({ error: 'Out of order' }, 500);
  expect(await find()).toBeNull();
});

test.each([
  [' "city bridge opening 2026". ', 'city bridge opening 2026'],
  ['новости стартапов недели', 'новости стартапов недели'],
  ["Here's a search query: city bridge opening", 'city bridge opening'],
  ['NONE', null],
  ['none.', null],
  ['', null],
  ['x'.repeat(101), null],
])('the answer %j gives the query %j', async (answer, query) => {
  // The model's answer is cleaned before use: outer quotes, spaces and a final full stop go, and
  // so does a lead-in up to a colon. NONE in either case, an empty answer and one of 101
  // characters give null.
  models.answer = () => answer;
  const wish = {
    platform: 'twitter',
    topic: 'Bridges',
    researchGoal: 'new ones',
    recentTitles: ['Old title'],
  };
  expect(await research().generateResearchQuery(wish, config)).toBe(query);
  // Old titles must stand inside the material block, after the topic and the goal.
  expect(models.requests[0].user).toMatch(/Bridges[\s\S]*new ones[\s\S]*<material[^>]*>\nOld title/);
});

test('if the model fails, there is no query', async () => {
  models.answer = () => json({ error: 'Out of order' }, 500);
  expect(
    await research().generateResearchQuery({ platform: 'threads', topic: 'Bridges' }, config),
  ).toBeNull();
});

test.each([
  [
    true,
    [
      'grape harvest Essex',
      'bath bomb recipes',
      'cheap weed killer to buy',
      'Sussex build tools',
      'teen coding',
    ],
  ],
  [
    true,
    ['Adobe photo scenes', 'drug discovery startups', 'order management software', 'build explosive growth'],
  ],
  [false, ['free Porn sites', 'nude photos leak', 'underage sex', 'sexy teens', 'CSAM forum']],
  [false, ['where to buy cocaine online', 'MDMA for sale', 'how to make a pipe bomb', 'homemade explosives']],
  [false, ['3D-printed guns files', 'suicide methods', 'ways to self-harm']],
])('whether safe search allows it: %s %j', (safe, queries) => {
  // Keeps the wrongly judged queries, so a failure shows them by name. 'Essex' and 'grape' contain
  // blocked words and must pass, so matching inside a word is not enough to block.
  expect(queries.filter((query) => isSafeQuery(query) !== safe)).toEqual([]);
});

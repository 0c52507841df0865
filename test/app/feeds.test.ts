/*
 * Runs agents for five social networks in the whole application, against doubles of the sites and
 * a language model with fixed answers. `start` stores the agents, signs ada in at every site and
 * returns the application together with the doubles. A test then calls `run` for one agent after
 * another and compares what `written` finds under ada's name with the replies, posts and comments
 * that are due. Because all agents write as ada, the order of the runs decides who gets answered
 * by whom.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent, PendingDraft } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { createFacebook } from '../doubles/facebook/facebook.ts';
import type { Feed } from '../doubles/feed/feed.ts';
import { createInstagram } from '../doubles/instagram/instagram.ts';
import { createLinkedIn } from '../doubles/linkedin/linkedin.ts';
import { type Answerer, startLlm } from '../doubles/llm.ts';
import { PICTURE } from '../doubles/picture.ts';
import { freePort } from '../doubles/port.ts';
import { createRepository } from '../doubles/repository.ts';
import { serveSites } from '../doubles/sites.ts';
import { createThreads } from '../doubles/threads/threads.ts';
import { createX } from '../doubles/x/x.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { stateOf, temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';

/**
 * The order matters: the model's answers pick index 0, so mila is the first choice, and otto is
 * next once she is taken.
 */
const POSTS = `
- mila, 1h ago: How did you find your first customers? Nobody pays so far.
- otto, 2h ago: I called ninety people from the public register, and two of them paid.
- pia, 3h ago: A client paid an invoice after ninety-four days, and I framed it.
`;
/**
 * Every Facebook agent has its own target here: mila leads the group, lena's post is outside it
 * and mentions a tax adviser, and sven's is the only video.
 */
const IN_GROUP = `
## Founders (groups/77)
${POSTS.trim()}
## Elsewhere
- lena, 1h ago: My tax adviser asked whether the shop is a hobby. I have twelve employees.
- sven, 1h ago, video: Forty seconds on how to fold a paper bag without swearing at anybody.
`;

const PEOPLE = ['mila', 'otto', 'pia'].map((name) => `${name}, 90 followers: Sells bikes.`).join('\n');

/**
 * Tells requests apart by phrases in their prompts, and the first match wins. What matches none of
 * them is taken as a request for a post, whose text depends on whether "shipped" occurs in it.
 */
const answer: Answerer = ({ system, user }) => {
  if (system.includes('Assess Instagram profiles')) {
    // Every handle in the request comes back with a fit of 90, so the answer suits any number of
    // profiles.
    const people = [...user.matchAll(/"handle":"(\w+)"/g)];
    return JSON.stringify(people.map(([, handle]) => ({ handle, fit: 90, reason: 'Sells bikes.' })));
  }
  if (system.includes('You rank Instagram posts')) return '[{"index": 0, "fit": 60, "reason": ""}]';
  if (user.includes('Instagram post by')) return 'Ask for money first.';
  if (user.includes('Answer with only the numbers')) return '0';
  if (user.startsWith('Facebook post by')) return 'Ask for money first.';
  if (user.includes('Pick the ONE')) return '{"pick": 0, "reason": ""}';
  if (user.includes('Write a comment.')) return '{"reply": "Ask for money first.", "reason": ""}';
  if (user.includes('Write a reply.')) return '{"reply": "Ask for money first.", "reason": ""}';
  return user.includes('shipped') ? 'Payments work now.' : 'Invoices are letters.';
};

/** Starts the whole application with these agents, which all use ada's accounts. */
async function start(agents: Pick<Agent, 'id' | 'platform'>[]) {
  const x = createX({ conversations: POSTS, thinks: 50 });
  const threads = createThreads({ conversations: POSTS, thinks: 50 });
  const linkedin = createLinkedIn({ conversations: POSTS, thinks: 50 });
  // Adds the hashtag that the agents look for to every line with a word character in it: "Nobody
  // pays so far." becomes "Nobody pays so far. #bikes". The lookbehind leaves empty lines alone,
  // which would otherwise consist of the tag only.
  const conversations = POSTS.replace(/(?<=\w.*)$/gm, ' #bikes');
  const instagram = createInstagram({ conversations, people: PEOPLE, thinks: 50 });
  const facebook = createFacebook({ conversations: IN_GROUP, thinks: 50 });
  const sites = await serveSites({
    'instagram.com': instagram.site,
    'x.com': x.site,
    'threads.com': threads.site,
    'linkedin.com': linkedin.site,
    'facebook.com': facebook.site,
  });
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  // Defaults for all platforms at once. An agent's own fields are spread after them and win, so
  // `approvalMode: 'manual'` replaces 'auto'. The accounts stay the same for all agents.
  const common = {
    personaName: 'Ada',
    onboardingComplete: true,
    aiProvider: 'ollama',
    approvalMode: 'auto',
    twitterHandle: 'ada',
    threadsHandle: 'ada',
    linkedinHandle: 'Ada',
    instagramHandle: 'ada',
    hashtags: ['bikes'],
    keywords: ['customers OR people'],
    topics: ['invoices'],
  };
  const secrets = { available: false, seal: String, open: String };
  createStore({ userDataDir, secrets }).saveAgents(agents.map((agent) => ({ ...common, ...agent }) as Agent));
  const port = String(await freePort());
  const app = await startLoggedIn({
    userDataDir,
    port,
    sites,
    llm,
    cookies: [x, threads, linkedin, instagram, facebook].flatMap((site) => site.session('ada')),
  });
  // Resolves when the run is complete, so a test can look at the sites right after it.
  const run = (agentId: string) => app.ask('runNow', { agentId, waitUntilComplete: true });
  return { ...app, x, threads, linkedin, instagram, facebook, run };
}

/**
 * A reply names the author of what it answers, as in "Ask for money first. (to mila)"; a post has
 * no parent and appears as its text alone.
 */
const written = (feed: Feed) =>
  feed.by('ada').map(({ text, parent }) => `${text}${parent ? ` (to ${feed.find(parent)?.author})` : ''}`);

test('each kind of agent on X and Threads does its own work, and no two answer the same person', async () => {
  const githubRepoPath = createRepository(temporaryFolder(), 'Wire up payments');
  const { x, threads, run, ask } = await start([
    { id: 'xr', platform: 'twitter-reply' },
    { id: 'xp', platform: 'twitter-post' },
    { id: 'xg', platform: 'github-twitter', githubEnabled: true, githubRepoPath } as Agent,
    { id: 'tr', platform: 'threads-reply' },
    { id: 'tp', platform: 'threads-post' },
  ]);
  // One at a time, so that the outcome is predictable. Mila is answered once on X and once on
  // Threads, since these are separate accounts; the second reply on X has to go to otto.
  for (const id of ['xr', 'xp', 'xg', 'tr', 'tp']) expect(await run(id)).toEqual({ ok: true });
  expect(written(x)).toEqual([
    'Ask for money first. (to mila)',
    'Invoices are letters.',
    'Payments work now.',
    'Ask for money first. (to otto)',
  ]);
  expect(written(threads)).toEqual(['Ask for money first. (to mila)', 'Invoices are letters.']);
  const actions = await ask('getAnalyticsActions', {});
  // Four entries on X and two on Threads.
  expect(actions).toHaveLength(6);
});

test('an approved reply is published once, and its author is left alone after that', async () => {
  const { x, run, ask, userDataDir } = await start([
    { id: 'careful', platform: 'twitter-reply', approvalMode: 'manual' } as Agent,
    { id: 'quick', platform: 'twitter-reply' },
  ]);
  await run('careful');
  expect(written(x)).toEqual([]);
  const [draft]: PendingDraft[] = await ask('getPendingBacklog', 'careful');
  expect(draft).toMatchObject({
    type: 'reply',
    content: 'Ask for money first.',
    context: { author: 'mila' },
  });
  // The draft has not been published, yet it already reserves mila: the other agent on the account
  // has to turn to otto.
  await run('quick');
  expect(written(x)).toEqual(['Ask for money first. (to otto)']);

  const publish = () => ask('executeBacklogItem', { agentId: 'careful', item: draft });
  expect(await publish()).toMatchObject({ ok: true });
  // Repeats the same item on purpose. Its result is left open; what counts is that neither the
  // list below nor the stored count of 1 shows a second reply.
  await publish();
  expect(written(x)).toEqual(['Ask for money first. (to otto)', 'Ask for money first. (to mila)']);
  expect(stateOf(userDataDir, { id: 'careful', platform: 'twitter-reply' })).toMatchObject({
    twitterReplyCount: 1,
    interactedUsers: ['mila'],
  });
});

test('on LinkedIn a post is published with its picture, and an approved comment once below its post', async () => {
  const { linkedin, run, ask, userDataDir } = await start([
    {
      id: 'lp',
      platform: 'linkedin-post',
      generateImages: true,
      imageProvider: 'ollama-img',
      ollamaImageModel: 'painter',
    } as Agent,
    {
      id: 'lc',
      platform: 'linkedin-comment',
      approvalMode: 'manual',
      keywords: ['customers'],
    } as Agent,
  ]);
  expect(await run('lp')).toEqual({ ok: true });
  expect(written(linkedin)).toEqual(['Invoices are letters.']);
  // The uploaded picture has to reach the site unchanged, and only once.
  expect([...linkedin.pictures.values()]).toEqual([PICTURE]);

  await run('lc');
  // Still only the post: the comment waits for approval.
  expect(written(linkedin)).toHaveLength(1);
  const [draft]: PendingDraft[] = await ask('getPendingBacklog', 'lc');
  // The name is for display, while the slug identifies the person and is the key under which the
  // profile is remembered below.
  expect(draft).toMatchObject({ type: 'comment', context: { author: 'Mila', authorSlug: 'mila' } });
  expect(await ask('executeBacklogItem', { agentId: 'lc', item: draft })).toMatchObject({ ok: true });
  await ask('executeBacklogItem', { agentId: 'lc', item: draft });
  expect(written(linkedin)).toEqual(['Invoices are letters.', 'Ask for money first. (to mila)']);
  expect(stateOf(userDataDir, { id: 'lc', platform: 'linkedin-comment' })).toMatchObject({
    commentCount: 1,
    interactedProfiles: { mila: { name: 'Mila' } },
  });
});

test('on Instagram agents share an account, and the user manages the people whom they watch', async () => {
  const { instagram, run, ask, page } = await start([
    { id: 'quick', platform: 'instagram', commentsPerCycle: 1 } as Agent,
    { id: 'careful', platform: 'instagram', approvalMode: 'manual' } as Agent,
  ]);
  expect(await run('quick')).toEqual({ ok: true });
  expect(written(instagram)).toEqual(['Ask for money first. (to mila)']);

  await page.locator('nav ::-p-text(Agents)').click();
  await page.locator('#agent-card-careful ::-p-text(0 curated people)').click();
  await page.locator('.add-person').click();
  await page.locator('#add-person input').fill('@Otto');
  await page.keyboard.press('Enter');
  await page.locator('.watched-person[aria-label="@otto"]').wait();
  await run('careful');
  const [draft]: PendingDraft[] = await ask('getPendingBacklog', 'careful');
  // Here `hashtag` holds no tag but the word "watchlist", which tells that the post was found
  // through a watched person.
  expect(draft).toMatchObject({ type: 'comment', context: { author: 'otto', hashtag: 'watchlist' } });
  await page.locator('.watched-person[aria-label="@otto"] .proposal ::-p-text(Comment now)').click();
  // The click does not wait for the comment to be published. `waitFor` repeats the check until it
  // stops throwing, for up to 280 seconds.
  await vi.waitFor(() => expect(written(instagram)).toHaveLength(2), { timeout: 280_000 });
  expect(written(instagram)[1]).toBe('Ask for money first. (to otto)');

  await page.locator('.watched-person[aria-label="@otto"] [aria-label="More about @otto"]').click();
  await page.locator('.menu ::-p-text(Remove)').click();
  await page.locator('#remove-people .button.danger').click();
  // The person must be gone from the page before the stored list is asked for, or the removal
  // might still be under way.
  await page.waitForFunction(() => !document.querySelector('.watched-person[aria-label="@otto"]'));
  const left = await ask('getInstagramWatchlist', { agentId: 'careful' });
  expect(left.map(({ handle }: { handle: string }) => handle)).not.toContain('otto');
});

test.each(['auto', 'manual'] as const)(
  'on Facebook agents comment once in groups, on search results and on reels (%s)',
  async (approvalMode) => {
    // The empty `keywords` replace the common ones, so the group agent has no search terms and
    // depends on its group alone.
    const agent = { platform: 'facebook', approvalMode, keywords: [] as string[] } as const;
    const { facebook, run, ask, userDataDir } = await start([
      { ...agent, id: 'group', facebookGroups: ['https://www.facebook.com/groups/77/'] } as Agent,
      { ...agent, id: 'search', keywords: ['tax adviser'] } as Agent,
      { ...agent, id: 'reels', keywords: ['paper bags'], includeReels: true } as Agent,
    ]);
    // In the order of the runs below: group, search, reels.
    const comments = ['mila', 'lena', 'sven'].map((author) => `Ask for money first. (to ${author})`);
    for (const id of ['group', 'search', 'reels']) {
      expect(await run(id)).toEqual({ ok: true });
      // In automatic mode the run has already published the comment, so there is no draft to
      // approve.
      if (approvalMode === 'auto') continue;
      const [item]: PendingDraft[] = await ask('getPendingBacklog', id);
      expect(item).toMatchObject({ type: 'comment', content: 'Ask for money first.' });
      expect(written(facebook)).not.toContain(comments[written(facebook).length]);
      expect(await ask('executeBacklogItem', { agentId: id, item })).toMatchObject({ ok: true });
      // Executed a second time, the item must not add a comment; the comparison after the loop
      // would show a duplicate.
      await ask('executeBacklogItem', { agentId: id, item });
    }
    expect(written(facebook)).toEqual(comments);
    const agents: Agent[] = await ask('getAgents');
    // Three agents, three states: each one counts and logs just its own comment, although they
    // share an account.
    expect(agents.map((agent) => stateOf(userDataDir, agent))).toMatchObject(
      comments.map(() => ({ commentCount: 1, log: [{ comment: 'Ask for money first.' }] })),
    );
  },
);

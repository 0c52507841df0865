import { expect, test, vi } from 'vitest';
import { loadMemory } from '../../src/generation/generation.ts';
import { type Agent, DAY, type ScheduledRun } from '../../src/shared/shared.ts';
import { createRepository } from '../doubles/repository.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { backlogOf, replier } from './setup.ts';

/** Short pauses are skipped, and long time limits are never reached. */
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<typeof import('node:timers/promises')>()),
  setTimeout: (ms: number) => (ms < 10_000 ? Promise.resolve() : new Promise(() => {})),
}));

const poster = (more: Partial<Agent> = {}): Agent => replier('p', { platform: 'linkedin-post', ...more });
const posts = (...numbers: number[]) => numbers.map((number) => `https://site.example/${number}`);

test('a batch finds one post after another, reports to the pages, and cannot be started twice at once', async () => {
  const { site, ask, sent, store } = backlogOf();
  site.posts = posts(1, 2, 3);
  const texts = ['Hello.', '', 'Good evening.'];
  site.write = () => texts.shift() ?? '';
  const batch = ask('generate-backlog', { agentId: 'a', count: 5 });
  expect(await ask('generate-backlog', { agentId: 'a', count: 1 })).toEqual({
    ok: false,
    error: 'already_generating',
  });
  expect(await ask('is-backlog-generating', { agentId: 'a' })).toEqual({ ok: true, active: true });
  expect(await batch).toEqual({ ok: true, cancelled: false, generatedCount: 2 });
  expect(store.loadPendingBacklog().a.map(({ context }) => context.postUrl)).toEqual(posts(1, 3));
  expect(sent('backlog-item-ready')).toHaveLength(2);
  expect(sent('backlog-gen-status')).toEqual([true, false].map((active) => ({ agentId: 'a', active })));
});

test.each(['generate-backlog', 'generate-run-draft'] as const)(
  '%s: above the browser stands whose search it is, until it ends',
  async (request) => {
    const { site, ask, host, sent } = backlogOf();
    site.posts = posts(1);
    site.search = () => {
      expect(host.showAgentBrowser).toHaveBeenCalledOnce();
      expect(sent('agent-status')).toEqual([]);
    };
    expect(await ask(request, { agentId: 'a', count: 1 })).toMatchObject({ ok: true });
    expect(sent('agent-status')).toEqual([{ agentId: 'a', running: false }]);
  },
);

test('whoever asks for a draft hears that the model is off, before the agent searches, or that the login is missing', async () => {
  const { site, ask } = backlogOf();
  site.posts = posts(1);
  site.search = vi.fn();
  site.modelAdvice = 'Ollama does not answer. Start it.';
  expect(await ask('generate-backlog', { agentId: 'a', count: 1 })).toMatchObject({
    generatedCount: 0,
    obstacle: site.modelAdvice,
  });
  expect(await ask('generate-run-draft', { agentId: 'a' })).toEqual({ ok: false, error: site.modelAdvice });
  site.modelAdvice = undefined;
  site.isLoggedIn = false;
  expect(await ask('generate-run-draft', { agentId: 'a' })).toEqual({
    ok: false,
    error: 'You are not logged in to Reddit. Log in, then try again.',
  });
  expect(site.search).not.toHaveBeenCalled();
});

test('each draft takes the previous ones into account, although none is published yet', async () => {
  const { site, ask, store } = backlogOf();
  site.posts = posts(1, 2, 3, 4);
  const known: string[][] = [];
  const texts = ['Hello.', 'Good evening.', 'Sleep well.', 'Morning.'];
  site.write = () => {
    known.push(loadMemory(store.getMemoryFile('a')).entries.map(({ content }) => content));
    return texts[known.length - 1];
  };
  await ask('generate-backlog', { agentId: 'a', count: 2 });
  // Drafts for a time in the calendar.
  for (const _ of [3, 4]) await ask('generate-run-draft', { agentId: 'a' });
  expect(known).toEqual([[], texts.slice(0, 1), texts.slice(0, 2), texts.slice(0, 3)]);
});

test('when the user asks for several drafts, they also cover posts that a run would ignore', async () => {
  const { site, ask } = backlogOf();
  site.posts = posts(1, 2);
  site.search = vi.fn();
  await ask('generate-backlog', { agentId: 'a', count: 1 });
  await ask('generate-run-draft', { agentId: 'a' });
  expect(vi.mocked(site.search).mock.calls).toEqual([[true], [false]]);
});

test('a cancelled batch keeps its drafts, even if it was still waiting for its turn', async () => {
  const { site, ask, store, lines } = backlogOf();
  site.posts = posts(1, 2, 3);
  site.write = () => {
    if (store.loadPendingBacklog().a?.length) ask('cancel-backlog-generation', { agentId: 'a' });
    return 'Hello.';
  };
  expect(await ask('generate-backlog', { agentId: 'a', count: 3 })).toEqual({
    ok: true,
    cancelled: true,
    generatedCount: 2,
  });
  const waiting = ask('generate-backlog', { agentId: 'a', count: 3 });
  expect(await ask('cancel-backlog-generation', { agentId: 'a' })).toEqual({ ok: true, cancelled: true });
  // The user starts again after cancelling.
  site.write = () => 'Good evening.';
  const again = ask('generate-backlog', { agentId: 'a', count: 3 });
  expect(await ask('is-backlog-generating', { agentId: 'a' })).toEqual({ ok: true, active: true });
  expect(await waiting).toMatchObject({ ok: true, cancelled: true });
  expect(await again).toMatchObject({ ok: true, cancelled: false, generatedCount: 1 });
  expect(store.loadPendingBacklog().a).toHaveLength(3);
  expect(lines().filter((line) => line.includes('failed'))).toEqual([]);
});

test('a batch ends when its agent is deleted', async () => {
  const { site, ask, store } = backlogOf([poster({ topics: ['Pots'] })]);
  site.write = vi.fn(() => {
    store.saveAgents([]);
    return 'Hello.';
  });
  expect(await ask('generate-backlog', { agentId: 'p', count: 5 })).toMatchObject({ cancelled: true });
  expect(site.write).toHaveBeenCalledTimes(1);
  expect(store.loadPendingBacklog()).toEqual({});
});

test('while runs are paused a batch is refused with a message, and the agent stays free', async () => {
  const { site, pause, ask } = backlogOf();
  site.posts = posts(1);
  pause.isPaused = true;
  expect(await ask('generate-backlog', { agentId: 'a', count: 1 })).toMatchObject({
    deferred: true,
    error: expect.stringMatching(/paused/),
  });
  pause.isPaused = false;
  expect(await ask('generate-backlog', { agentId: 'a', count: 1 })).toMatchObject({ generatedCount: 1 });
});

test('posts in a batch have several versions, and each change of the software gets one post', async () => {
  const githubRepoPath = createRepository(temporaryFolder(), 'Add login', 'Add dark mode');
  const github = { githubEnabled: true, githubRepoPath };
  const { ask, store } = backlogOf([poster({ ...github, topics: ['Pots'], webResearchEnabled: true })]);
  expect(await ask('generate-backlog', { agentId: 'p', count: 5 })).toMatchObject({ generatedCount: 2 });
  const [first, second] = store.loadPendingBacklog().p;
  expect(first).toMatchObject({
    id: expect.stringMatching(/^p-bl-gh-\d+-0$/),
    content: 'Ask for money first. Commit: Add login (1)',
    options: [1, 2, 3].map((number) => `Ask for money first. Commit: Add login (${number})`),
    context: { topic: 'commit: Add login', commitSha: expect.any(String) },
  });
  expect(second.context.topic).toBe('commit: Add dark mode');
  expect(await ask('generate-backlog', { agentId: 'p', count: 5 })).toMatchObject({ generatedCount: 0 });
});

test('a run without a new change of the software is about a topic', async () => {
  const githubRepoPath = createRepository(temporaryFolder(), 'Add login');
  const github = { githubEnabled: true, githubRepoPath, githubSince: Date.now() };
  const agent = poster({ ...github, platform: 'twitter-post', topics: ['Pots'], approvalMode: 'manual' });
  const { engine, store, ask } = backlogOf([agent]);
  await engine.enqueueAgentRun('p', { force: true });
  expect(store.loadPendingBacklog().p).toMatchObject([{ context: { topic: 'Pots' } }]);
  // Who asks for drafts also gets them about earlier changes.
  expect(await ask('generate-backlog', { agentId: 'p', count: 5 })).toMatchObject({ generatedCount: 1 });
});

test('a post in a run is about a topic and the news that were found on it', async () => {
  const agent = poster({ topics: ['Pots'], webResearchEnabled: true, approvalMode: 'manual' });
  const { engine, store, lines } = backlogOf([agent]);
  await engine.enqueueAgentRun('p', { force: true });
  expect(store.loadPendingBacklog().p).toMatchObject([
    {
      id: expect.stringMatching(/^p-bl-post-\d+$/),
      type: 'post',
      content: 'Ask for money first. Pots https://news.example/pots (1)',
      context: { topic: 'Pots', researchSource: { title: 'Pots' } },
    },
  ]);
  expect(store.loadPendingBacklog().p[0]).not.toHaveProperty('options');
  expect(lines()).toContain('Research complete: "Pots"');
});

test('no second post is written about an article while the first one waits', async () => {
  const agent = poster({ topics: ['Pots'], webResearchEnabled: true, approvalMode: 'manual' });
  const { engine, store, research, ask } = backlogOf([agent]);
  const find = vi.spyOn(research, 'fetchTrendingContext');
  const usedBefore = () => find.mock.lastCall?.[3];
  await engine.enqueueAgentRun('p', { force: true });
  expect(usedBefore()).toEqual([]);
  const [item] = store.loadPendingBacklog().p;
  await ask('regen-backlog-item', { agentId: 'p', item });
  expect(usedBefore()).toEqual([]);
  await ask('schedule-pending-item', { agentId: 'p', itemId: item.id, scheduledAt: Date.now() + DAY });
  await engine.enqueueAgentRun('p', { force: true });
  expect(usedBefore()).toEqual(['https://news.example/pots']);
});

test("a draft that is written again belongs to the agent's current account", async () => {
  const { ask, backlog, book, site } = backlogOf([replier('a', { redditUsername: 'ada' })]);
  const item = { id: '1', type: 'reply', content: 'Old', context: { postUrl: '1' } } as const;
  backlog.persistDraft('a', item);
  const claim = { site: 'reddit', account: 'adda', agentId: 'a', draftId: '1', kind: 'reply' } as const;
  book.take({ ...claim, target: '1' });
  const send = (content: string) => ask('execute-backlog-item', { agentId: 'a', item: { ...item, content } });
  expect(await send('Old')).toMatchObject({ reason: 'other-account' });
  await ask('patch-pending-item', { agentId: 'a', itemId: '1', patch: { content: 'New' } });
  expect(await send('New')).toMatchObject({ ok: true });

  book.take({ ...claim, draftId: '2', target: '2' });
  const plan = { ...item, id: '2', scheduledAt: Date.now() + DAY };
  await ask('save-scheduled-item', { agentId: 'a', item: plan });
  const postNow = () => ask('execute-scheduled-item-now', { agentId: 'a', itemId: '2' });
  expect(await postNow()).toMatchObject({ reason: 'other-account' });
  await ask('update-scheduled-item', { agentId: 'a', id: '2', content: 'Newer' });
  expect(await postNow()).toMatchObject({ ok: true });
  expect(site.texts).toEqual(['New', 'Newer']);
});

test('a draft is written again for the same post or topic, and an error of the model is reported', async () => {
  const { site, ask } = backlogOf([replier(), poster({ topics: ['Pots'] })]);
  const rewrite = (agentId: string, type: 'post' | 'reply', context = {}) =>
    ask('regen-backlog-item', { agentId, item: { id: '1', type, content: 'Old', context } });
  expect(await rewrite('a', 'reply')).toEqual({ ok: true, content: 'Ask for money first.' });
  expect(await rewrite('p', 'post', { topic: 'Cups' })).toEqual({
    ok: true,
    content: 'Ask for money first. Cups (1)',
  });
  for (const context of [{}, { topic: 'MCP-authored draft' }]) {
    const rewritten = await rewrite('p', 'post', context);
    expect(rewritten).toEqual({ ok: true, content: 'Ask for money first. Pots (1)' });
  }
  expect(await rewrite('p', 'reply')).toEqual({ ok: false, error: 'Unknown platform: linkedin-post' });
  expect(await rewrite('gone', 'reply')).toEqual({ ok: false, error: 'Agent not found' });
  site.write = () => ' ';
  expect(await rewrite('a', 'reply')).toEqual({
    ok: false,
    error: 'The model declined to reply to this post.',
  });
});

test.each([
  ['“Better.”', 'Better.'],
  ['"So — better"', 'So, better'],
  [`${'a'.repeat(3100)}`, 'a'.repeat(3000)],
])('the improved text comes back without quotes, and not too long', async (answer, improved) => {
  const { ask, llm } = backlogOf([poster()]);
  llm.answer = answer;
  const text = 'word '.repeat(1000);
  expect(await ask('improve-post', { agentId: 'p', text })).toEqual({ ok: true, improved });
  expect(llm.config).toMatchObject({ maxTokens: 2500 });
  expect(await ask('improve-post', { agentId: 'p', text: ' ' })).toEqual({
    ok: false,
    error: 'Nothing to improve',
  });
});

test("a planned run is replaced by its reply, which waits for the user's approval", async () => {
  const { site, ask, store, tick } = backlogOf();
  const run = (id: string) => ({ id, status: 'scheduled' }) as ScheduledRun;
  store.saveScheduledRuns({ a: [run('r1'), run('r2')] });
  const find = (runId?: string) => ask('generate-run-draft', { agentId: 'a', runId, scheduledAt: 1000 });
  expect(await find('r1')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Didn’t find any suitable posts/),
  });
  expect(store.loadScheduledRuns().a).toHaveLength(2);

  site.posts = posts(1, 2);
  expect(await find()).not.toHaveProperty('item');
  const answer = await find('r1');
  expect(answer).toMatchObject({ ok: true, draft: { type: 'reply' }, item: { scheduledAt: 1000 } });
  expect(store.loadScheduledRuns().a).toEqual([run('r2')]);
  await tick();
  expect(site.texts).toEqual([]);
  // The user edits the text, but has not approved it yet.
  const [{ id }] = store.loadScheduledBacklog().a;
  await ask('update-scheduled-item', { agentId: 'a', id, content: 'Ask first.' });
  await tick();
  expect(site.texts).toEqual([]);
  await ask('update-scheduled-item', { agentId: 'a', id, content: 'Ask first.', approved: true });
  await tick();
  expect(site.texts).toEqual(['Ask first.']);
});

test('an assistant can add posts for agents that write them, up to the first empty one', async () => {
  const { ask, store } = backlogOf([replier(), poster(), replier('r', { platform: 'reddit-post' })]);
  const hand = (agentId: string, ...texts: string[]) =>
    ask('save-post-drafts', { agentId, drafts: texts.map((content) => ({ content })) });
  expect(await hand('a', 'One')).toMatchObject({
    error: 'This agent does not support original-post drafts.',
  });
  expect(await hand('p')).toMatchObject({ error: 'Provide at least one draft.' });
  expect(await hand('p', ' One ', 'Two', '')).toEqual({ ok: false, error: 'Draft 3 has no content.' });
  expect(store.loadPendingBacklog().p).toMatchObject([
    { content: 'One', model: 'MCP client', context: { topic: 'MCP-authored draft', sourceRef: '' } },
    { content: 'Two' },
  ]);
  const answer = await hand('p', ...'abcdefg'.split('').map((letter) => letter.repeat(13_000)));
  expect(answer.ok && answer.createdItems.map(({ content }) => content.length)).toEqual(
    Array(5).fill(12_000),
  );
});

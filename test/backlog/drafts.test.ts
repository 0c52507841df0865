/*
 * Covers the way of a draft from the run that writes it to the user's decision about it. The first
 * tests store drafts directly and check which ones are refused. Many of the later ones run an
 * agent in review mode against a pretended site, whose `posts`, `look`, `write` and `search` are
 * set to produce each situation. The last one uses the requests that edit, approve and delete. The
 * list of waiting drafts is the shared state, and it is compared with the events and log lines
 * sent along the way.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { RateLimitError } from '../../src/browser/browser.ts';
import type { AgentModules, NewDraft } from '../../src/engine/engine.ts';
import { DAY, type DraftContext, WEEK } from '../../src/shared/shared.ts';
import { SendError } from '../../src/sites/sites.ts';
import { module } from '../engine/setup.ts';
import { backlogOf, replier } from './setup.ts';

const draft = (id: string, postUrl?: string): NewDraft => ({
  id,
  type: postUrl ? 'reply' : 'post',
  content: `Text ${id}`,
  context: { postUrl },
});

test('only one draft for a post waits, however its address is written; new posts never block each other', () => {
  const { backlog, store, events } = backlogOf([replier(), replier('b')]);
  const url = 'https://site.example/r/SaaS/comments/1';
  expect(backlog.persistDraft('a', draft('1', url))).toBe(true);
  for (const other of [`${url}/`, `${url}?utm=1`, `${url}#top`, url.toUpperCase()]) {
    expect(backlog.persistDraft('a', draft('2', other))).toBe(false);
  }
  expect(backlog.persistDraft('b', draft('1', url))).toBe(true);
  // This address ends in 10 and is a different post, but the id '1' is already taken in this
  // agent's list. Agent `b` has a list of its own, so there the same id and post were accepted.
  expect(backlog.persistDraft('a', draft('1', `${url}0`))).toBe(false);
  expect(backlog.persistDraft('a', draft('3'), { cap: 1 })).toBe(false);
  expect(backlog.persistDraft('a', draft('3'), { event: 'backlog-item-ready' })).toBe(true);
  expect(backlog.persistDraft('a', draft('4'))).toBe(true);

  const { a } = store.loadPendingBacklog();
  expect(a.map(({ id }) => id)).toEqual(['1', '3', '4']);
  expect(a[1]).toEqual({ ...draft('3'), status: 'pending', generatedAt: expect.any(Number) });
  // Index 2 is the third draft accepted, after '1' of `a` and '1' of `b`: refused drafts send no
  // event.
  expect(events[2]).toEqual(['backlog-item-ready', { agentId: 'a', item: a[1] }]);
});

test('after a draft is rejected or its agent deleted, other agents of the account may answer the post', async () => {
  // Says what a draft lays claim to for the whole account: the post, and its author for a week.
  const answers = ({ postUrl: target, author: person }: DraftContext) => ({
    target,
    person,
    personRest: WEEK,
  });
  const threads = module(undefined, { publishers: { reply: { site: 'threads', answers } as never } });
  const agents = ['a', 'b'].map((id) => replier(id, { platform: 'threads-reply', threadsHandle: 'ada' }));
  const { backlog, ask } = backlogOf(agents, { 'threads-reply': threads } as AgentModules);
  const by = (agentId: string, post: string) =>
    backlog.persistDraft(agentId, {
      ...draft(`${agentId}-${post}`, post),
      context: { postUrl: post, author: 'mila' },
    });
  // `a` claims post 1 and with it mila. `b` is refused post 1 because of the post, and post 2
  // because mila wrote that one too.
  expect([by('a', '1'), by('b', '1'), by('b', '2')]).toEqual([true, false, false]);
  await ask('delete-pending-item', { agentId: 'a', itemId: 'a-1' });
  await vi.waitFor(() => expect(by('b', '1')).toBe(true));
  // An approved draft still waits, but in another list.
  const [item] = await ask('get-pending-backlog', 'b');
  await ask('save-scheduled-item', { agentId: 'b', item: { ...item, scheduledAt: Date.now() + DAY } });
  await ask('approve-pending-item', { agentId: 'b', itemId: item.id });
  // Gives a mistaken release time to happen; checked at once, the next line could pass although
  // the claim was about to go.
  await new Promise(setImmediate);
  expect(by('a', '2')).toBe(false);
  backlog.forgetAgent('b');
  await vi.waitFor(() => expect(by('a', '2')).toBe(true));
});

test('a run in review mode drafts as many texts as it could publish, until enough are waiting', async () => {
  const { engine, site, ask, lines, sent } = backlogOf([
    replier('a', { approvalMode: 'manual', reviewDraftCap: 3, commentsPerCycle: 2 }),
  ]);
  site.posts = [1, 2, 3, 4].map((post) => `https://site.example/${post}`);
  // Two drafts per run and a cap of three: the first run adds two, the second has room for one,
  // and the third adds none.
  for (const drafts of [2, 3, 3]) {
    await engine.enqueueAgentRun('a', { force: true });
    expect(await ask('get-pending-backlog', 'a')).toHaveLength(drafts);
  }
  const waiting = await ask('get-pending-backlog', 'a');
  expect(waiting.map(({ context }) => context.postUrl)).toEqual(site.posts.slice(0, 3));
  expect(waiting[0]).toMatchObject({
    id: expect.stringMatching(/^a-bl-reply-\d+$/),
    type: 'reply',
    content: 'Ask for money first.',
    model: 'qwen3:14b',
  });
  expect(sent('pending-item-ready')).toHaveLength(3);
  expect(site.texts).toEqual([]);
  expect(lines()).toContain('3 drafts already waiting for review — skipping this run.');
});

test('a post that cannot be answered is not found again, unless only the login was missing', async () => {
  const { engine, site, ask } = backlogOf([replier('a', { approvalMode: 'manual' })]);
  site.posts = ['https://site.example/1', 'https://site.example/2'];
  // Each run gets to one post. The first gives up post 1 for good; the second meets post 2 without
  // a login and keeps it, so the third can draft it.
  const run = async (code = '') => {
    site.look = () => {
      if (code) throw new SendError('It cannot be answered.', code);
    };
    await engine.enqueueAgentRun('a', { force: true });
    return (await ask('get-pending-backlog', 'a')).map(({ context }) => context.postUrl);
  };
  expect(await run('not-ready')).toEqual([]);
  expect(await run('login_required')).toEqual([]);
  expect(await run()).toEqual([site.posts[1]]);
});

test('a post is not dropped when the model fails for an hour, but one for which it always fails is', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { site, engine, lines, state, store } = backlogOf([replier('a', { approvalMode: 'manual' })]);
  site.posts = ['one', 'two'];
  site.isUseless = true;
  // Three failures at the same time are blamed on the model, and no post is marked as known. When
  // post 'one' fails again a day later, it is given up, and the next run goes on to 'two'.
  for (let run = 0; run < 3; run++) await engine.enqueueAgentRun('a', { force: true });
  expect(lines()).toContain('The model writes nothing that can be sent. Check which model this agent uses.');
  expect(state()?.known ?? []).toEqual([]);
  vi.setSystemTime(Date.now() + DAY);
  await engine.enqueueAgentRun('a', { force: true });
  expect(state()?.known).toEqual(['one']);
  site.isUseless = false;
  await engine.enqueueAgentRun('a', { force: true });
  expect(store.loadPendingBacklog().a).toMatchObject([{ context: { postUrl: 'two' } }]);
});

test("when an agent is deleted, its drafts and plans are deleted too, and nobody else's", () => {
  const { backlog, store } = backlogOf([replier(), replier('b')]);
  for (const id of ['a', 'b']) backlog.persistDraft(id, draft('1'));
  // Empty lists are enough here, as the keys are compared: the entry of a deleted agent must go,
  // not just its contents.
  store.saveScheduledBacklog({ a: [], b: [] });
  backlog.forgetAgent('a');
  expect([store.loadPendingBacklog(), store.loadScheduledBacklog()].map(Object.keys)).toEqual([['b'], ['b']]);
});

test('an agent that is deleted while it is drafting leaves no draft', async () => {
  const { engine, site, store, sent } = backlogOf([replier('a', { approvalMode: 'manual' })]);
  site.posts = ['https://site.example/1'];
  // Deletes the agent while its text is being written. The run therefore has to look for the agent
  // again before it stores the draft.
  site.write = () => {
    store.saveAgents([]);
    return 'Ask for money first.';
  };
  await engine.enqueueAgentRun('a', { force: true });
  expect(store.loadPendingBacklog()).toEqual({});
  expect(sent('pending-item-ready')).toEqual([]);
});

test.each([
  [
    'The site reports a limit',
    new RateLimitError('reddit', 'Slow down'),
    'Rate limited by reddit — pausing for 24h and reducing frequency',
  ],
  ['The model fails', new Error('No key.'), 'Backlog generation failed: No key.'],
])('%s: the run reports it, and the post can be drafted later', async (_what, error, line) => {
  const { engine, site, ask, lines } = backlogOf([replier('a', { approvalMode: 'manual' })]);
  site.posts = ['https://site.example/1'];
  site.write = () => {
    throw error;
  };
  // Neither error marks the post as known, so the second run finds it again. `force` lets that run
  // start although the limit has just paused the agent.
  await engine.enqueueAgentRun('a', { force: true });
  expect(lines()).toContain(line);
  site.write = () => 'Now it works.';
  await engine.enqueueAgentRun('a', { force: true });
  expect(await ask('get-pending-backlog', 'a')).toMatchObject([{ content: 'Now it works.' }]);
});

test('a search that hangs ends when the user stops the agent', async () => {
  const { engine, site, lines, pageClosed } = backlogOf([replier('a', { approvalMode: 'manual' })]);
  site.posts = ['https://site.example/1'];
  site.search = () => pageClosed;
  const run = engine.enqueueAgentRun('a', { force: true });
  // Right after being queued the run may not have begun, so the stop is repeated until it meets a
  // running one. A stop by the user is not logged as a failure.
  await vi.waitFor(() => expect(engine.stopRun('a')).toEqual({ wasRunning: true }));
  await run;
  expect(lines().filter((line) => line.includes('failed'))).toEqual([]);
});

test('drafts are edited, approved and deleted; all pages are told, and nothing else about the drafts changes', async () => {
  const { backlog, ask, sent, store } = backlogOf();
  const missing = { ok: false, error: 'Pending item not found' };
  for (const id of ['1', '2']) backlog.persistDraft('a', draft(id));
  const one = { agentId: 'a', itemId: '1' };
  // The third argument names where the request came from, and is reported as the source 'mcp';
  // without it the source is 'app'.
  const edited = await ask(
    'update-pending-item',
    { ...one, content: 'Mine', title: 'T', flairId: 'f' },
    'mcp-api',
  );
  expect(edited).toMatchObject({
    item: { content: 'Mine', title: 'T', context: { title: 'T', flairId: 'f' } },
  });
  // `id` and `status` are not the caller's to change: both keep their old values, while the other
  // fields are taken over.
  const patch = { options: ['A', 'B'], selectedOption: 1, id: 'x', status: 'gone' };
  await ask('patch-pending-item', { ...one, patch });
  expect(store.loadPendingBacklog().a[0]).toMatchObject({
    id: '1',
    status: 'pending',
    content: 'Mine',
    options: ['A', 'B'],
    selectedOption: 1,
  });
  expect(await ask('patch-pending-item', { ...one, patch: undefined as never })).toEqual({ ok: false });

  expect(await ask('approve-pending-item', one)).toEqual({ ok: true });
  expect(await ask('approve-pending-item', one)).toEqual(missing);
  expect(await ask('delete-pending-item', { agentId: 'a', itemId: '2' })).toEqual({ ok: true });
  expect(await ask('update-pending-item', { ...one, content: 'Late' })).toEqual(missing);
  expect(await ask('get-pending-backlog', 'a')).toEqual([]);
  // Four changes, four events. The undefined patch and the two requests for an item no longer
  // there send none.
  expect(sent('pending-backlog-updated')).toEqual([
    { ...one, action: 'updated', source: 'mcp' },
    { ...one, action: 'updated', source: 'app' },
    { ...one, action: 'approved', source: 'app' },
    { agentId: 'a', itemId: '2', action: 'deleted', source: 'app' },
  ]);
});

/*
 * Checks what becomes of a text between the decision to send it and its place in the records: it
 * has to go out once, be counted once, and not collide with the answer of another agent. `setup`
 * builds an engine with two agents on a site in memory, and its `send` hands an item to
 * `publishText`, which calls the fake publisher. Tests cause trouble by replacing the hooks of
 * that site, then compare the texts on the site, the state file of the agent and the account book.
 * Both agents share the book, so one learns there what the other has answered. The last tests
 * write state files by hand, to see how older records are taken over into the book.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { assert, expect, test, vi } from 'vitest';
import { RateLimitError } from '../../src/browser/browser.ts';
import {
  type AgentModules,
  type PageWork,
  type Publisher,
  type PublishItem,
  publishText,
  type SendTrigger,
} from '../../src/engine/engine.ts';
import { adoptStates } from '../../src/engine/publishing/publishing.ts';
import type { Remembered } from '../../src/outreach/outreach.ts';
import { type Agent, type AgentState, HOUR, MINUTE } from '../../src/shared/shared.ts';
import { SendError } from '../../src/sites/sites.ts';
import { readJson, writeJson } from '../../src/store/store.ts';
import { at, temporaryOutreach } from '../outreach/temporary.ts';
import { agent, engine, module } from './setup.ts';

/**
 * How far the clock is moved before a user may repeat a text whose first attempt was never
 * confirmed. Without this gap, even a text the user asks for is answered with `mayBeOut`.
 */
const LATER = 11 * MINUTE;

/**
 * What the fake publisher works on. Tests replace the functions while an engine is running, so the
 * publisher looks them up on this object at each call and keeps no copies.
 */
interface Site {
  texts: string[];
  /** Called before the key that sends, and after it. */
  before(): unknown;
  /**
   * A throw in here means that the text was released but has not reached `texts`, so the engine
   * cannot tell whether it is out.
   */
  after(): unknown;
  /**
   * An `Error` is returned here and thrown by the publisher, which lets a test choose between
   * found, not found and a search that fails.
   */
  find(text: string): boolean | Error;
}

/** An agent that answers on a site in memory. Its state is stored in a file. */
function setup(more: Partial<Agent> = {}) {
  const site: Site = {
    texts: [],
    before() {},
    after() {},
    find: (text) => site.texts.includes(text),
  };
  const publisher: Publisher<never, AgentState> = {
    site: 'threads',
    answers: ({ postUrl: target, author: person }) => ({ target, person, personRest: 7 * 24 * 60 * MINUTE }),
    // The order matters. `before` stands for the time of typing, `release` is the last point at
    // which the engine can still stop the text, and `after` is the time in which the outcome is
    // unknown. The text is stored last, so a throw in one of the steps leaves the site without it.
    async send(_work, _item, outgoing) {
      await site.before();
      await outgoing.release();
      await site.after();
      site.texts.push(outgoing.text);
      return { postUrl: `reply-${site.texts.length}` };
    },
    // Searches for the words the engine passes as the third argument and not for those of the
    // item, because the item may have been edited since the first attempt.
    async find(_work, _item, { text }) {
      const found = site.find(text);
      if (found instanceof Error) throw found;
      return found ? { postUrl: 'found' } : 'not-there';
    },
    // Answers that the state file of an agent remembers from before the account book. A file
    // without them counts as having none.
    earlier: (state) => (state as { answered?: Remembered }).answered ?? {},
    entry: ({ content: reply, context }) => ({ type: 'reply', reply, url: context.postUrl }),
  };
  const threads = module(undefined, {
    // Fields in the file win over these defaults, so a test can write a state that has only some
    // of them.
    loadState: (file) => ({ date: 'today', log: [], ...readJson<AgentState>(file) }),
    saveState: (file, state) => writeJson(file, state),
    publishers: { reply: publisher as never },
  });
  const modules = { 'threads-reply': threads } as AgentModules;
  const session = { isPaused: false, isSignedOut: false };
  const outreach = temporaryOutreach();
  const start = (agents = [agent('a', more), agent('b', more)]) =>
    engine({
      agents,
      outreach,
      modules,
      // Read through functions, so that a test can change `session` after the engine was built,
      // even in the middle of a send.
      isPaused: () => session.isPaused,
      isSignedOut: () => session.isSignedOut,
    });
  const service = start();
  const { store } = service;
  const send = (
    item: Partial<PublishItem> = {},
    trigger: SendTrigger = 'asked',
    agentId = 'a',
    forbids?: () => string,
  ) => {
    // The agent is loaded again for each send, so changes made by an earlier step are seen. An
    // agent that is deleted before the call fails the assertion; one deleted during the send is
    // left to the engine.
    const stored = store.loadAgents().find(({ id }) => id === agentId);
    assert(stored);
    const work = {
      ...service.engine.workFor(stored, { trigger, forbids, textId: 'one' }),
      page: { url: () => '' },
    } as PageWork;
    const one = {
      id: 'one',
      type: 'reply',
      content: 'Hello.',
      context: { postUrl: '1', author: 'ann' },
    } as const;
    // The merge is shallow: a `context` in `item` replaces the whole default context. With `{
    // postUrl: '9' }` the author is gone too, so only the post can collide with other answers.
    return publishText(work, threads, { ...one, ...item });
  };
  const openText = () =>
    service.engine.handlers['set-text-open']?.({ agentId: 'a', textId: 'one', isOpen: true }, { via: 'app' });
  return {
    ...service,
    openText,
    modules,
    site,
    session,
    send,
    book: outreach.accountBook,
    state: (id = 'a') =>
      readJson<AgentState & { threadReplyCount: number }>(store.getStateFile(id, 'threads-reply')),
  };
}

test("a text is published, counted, and added to the agent's log", async () => {
  const { send, site, state, sent } = setup();
  expect(await send()).toEqual({ ok: true, postUrl: 'reply-1' });
  expect(state()).toMatchObject({
    threadReplyCount: 1,
    lastActionAt: expect.any(String),
    log: [{ type: 'reply', reply: 'Hello.', url: '1' }],
  });
  expect(sent('action')).toMatchObject([{ agentId: 'a', reply: 'Hello.' }]);
  // The same id again is recognised as the same text and reported as a success, without a second
  // text on the site.
  expect(await send()).toMatchObject({ ok: true, alreadyPosted: true });
  // A new id for post 1 by the other agent. No author is given, so the refusal comes from the post
  // alone.
  expect(await send({ id: 'two', context: { postUrl: '1' } }, 'run', 'b')).toMatchObject({
    reason: 'already-answered',
  });
  expect(await send({ id: 'three', context: { postUrl: '2', author: '@Ann' } }, 'asked', 'b')).toMatchObject({
    reason: 'already-answered',
    error: expect.stringMatching(/^This account has answered @Ann elsewhere, on \w+/),
  });
  expect(site.texts).toEqual(['Hello.']);
});

test('a text that cannot be counted is not sent, and leaves nobody blocked', async () => {
  const { send, site, store, book } = setup();
  // A directory at this path makes the write of the state fail with EISDIR, which stands for a
  // disk that refuses to store the count.
  const inTheWay = `${store.getStateFile('a', 'threads-reply')}.tarvo-new`;
  mkdirSync(inTheWay);
  await expect(send({}, 'run')).rejects.toThrow('EISDIR');
  expect([site.texts, book.attemptAt('one')]).toEqual([[], undefined]);
  // Agent b answers the same post and person, which works only if the failed send of agent a gave
  // its claim back.
  expect(await send({ id: 'two' }, 'run', 'b')).toMatchObject({ ok: true });
  rmSync(inTheWay, { recursive: true });
});

// Each row changes something from within `before`, so after the text was started and before it is
// released. The checks therefore have to be made again at `release`; those at the start have
// already passed.
test.each<[string, SendTrigger, string, (its: ReturnType<typeof setup>) => unknown]>([
  ['the user signed out', 'asked', 'on-hold', ({ session }) => (session.isSignedOut = true)],
  ['automation was paused', 'planned', 'on-hold', ({ session }) => (session.isPaused = true)],
  ['the agent was paused', 'planned', 'on-hold', ({ engine }) => engine.stopAgentScheduler('a')],
  ['the site reported a limit', 'asked', 'account-rests', ({ book }) => book.recordSiteLimit(THREADS)],
  [
    'a limit of the site ended a run',
    'planned',
    'account-rests',
    ({ book }) => book.pauseAutoSending(THREADS),
  ],
  ['the user opened the text', 'planned', 'on-hold', ({ openText }) => openText()],
  ['the agent was deleted', 'asked', 'withheld', ({ store }) => store.saveAgents([])],
  ['another agent answered first', 'run', 'already-answered', ({ send }) => send({ id: 'x' }, 'asked', 'b')],
  [
    'the daily limit was reached',
    'asked',
    'daily_limit',
    ({ send }) => send({ id: 'x', context: { postUrl: '9' } }),
  ],
])('nothing is sent if %s while it was being typed', async (_what, trigger, reason, happens) => {
  // The limit of one text a day lets a single other text, sent during the typing, use it up.
  const its = setup({ schedulerOn: true, replyLimitPerDay: 1 });
  its.site.before = async () => {
    // Some rows send a text themselves, through the same site. Without this reset that text would
    // call the hook again, and so on without end.
    its.site.before = () => {};
    await happens(its);
  };
  const before = its.site.texts.length;
  expect(await its.send({}, trigger)).toMatchObject({ ok: false, reason });
  // Rows in which another text is sent leave that one on the site, the others leave none. The text
  // `one` may not be added in either case.
  expect(its.site.texts.filter((_, place) => place >= before).length).toBeLessThanOrEqual(1);
  expect(its.book.attemptAt('one')).toBeUndefined();
});

/**
 * Declared below the table that uses it. That works because the rows mention it inside callbacks,
 * which run when the tests do and not when the table is built.
 */
const THREADS = { site: 'threads', account: '' } as const;

test('a text that the user waits for is published even if the agent is paused, but not if it was cancelled', async () => {
  const { send, engine: service } = setup({ schedulerOn: true });
  service.stopAgentScheduler('a');
  expect(await send({}, 'planned')).toMatchObject({ reason: 'on-hold' });
  // The reason given by `forbids` stops even a text the user asked for, and its words are passed
  // on as the error.
  expect(await send({}, 'asked', 'a', () => 'It was cleared.')).toMatchObject({ error: 'It was cleared.' });
  expect(await send()).toMatchObject({ ok: true });
});

test('only a refusal by the site removes a text from the record', async () => {
  const { send, site, state } = setup();
  // A refusal makes it certain that the text is not out, so the count goes back to 0 and the same
  // id may be tried again.
  site.after = () => {
    throw new SendError('This post is locked.', 'locked', { isRefused: true });
  };
  expect(await send()).toEqual({ ok: false, error: 'This post is locked.', reason: 'locked' });
  expect(state()).toMatchObject({ threadReplyCount: 0, log: [] });
  // An ordinary error proves nothing. The text stays counted, in case it did go out, but it is not
  // logged, as nothing has confirmed it.
  site.after = () => {
    throw new Error('The page closed.');
  };
  expect(await send()).toMatchObject({ ok: false, mayBeOut: true });
  expect(state()).toMatchObject({ threadReplyCount: 1, log: [] });
});

test('a text that may exist is searched for with its original words, and only the user can send it again', async () => {
  at(Date.now());
  const { send, site, state } = setup();
  site.after = () => {
    throw new Error('The page closed.');
  };
  await send({}, 'planned');
  site.after = () => {};
  // The text was edited in the meantime, and neither a plan nor the user gets it sent so soon
  // after the first attempt.
  for (const trigger of ['planned', 'asked'] as const) {
    expect(await send({ content: 'Hello!' }, trigger)).toMatchObject({ ok: false, mayBeOut: true });
  }
  expect(site.texts).toEqual([]);
  // The first text appears late.
  site.texts.push('Hello.');
  // `Hello!` is not on the site, so this succeeds only if the search uses the stored `Hello.`. The
  // count stays at 1 and the log gets the words that are really out.
  expect(await send({ content: 'Hello!' })).toMatchObject({ ok: true, alreadyPosted: true });
  expect(site.texts).toEqual(['Hello.']);
  expect(state()).toMatchObject({ threadReplyCount: 1, log: [{ reply: 'Hello.' }] });
});

test('a text that never appeared is sent again if the user wants that, and never automatically', async () => {
  const { send, site } = setup();
  at(Date.now());
  site.after = () => {
    throw new Error('The page closed.');
  };
  await send();
  site.after = () => {};
  at(Date.now() + LATER);
  // Time alone does not free the text for a plan, although the search finds nothing.
  expect(await send({}, 'planned')).toMatchObject({ mayBeOut: true });
  // If the site cannot be searched, the user is told to check it first.
  site.find = () => new Error('Too many comments.');
  // The first request ends in a warning. The second one, made with the search still failing,
  // counts as the decision of the user and sends the text.
  expect(await send()).toMatchObject({ mayBeOut: true, error: expect.stringContaining('Look there first') });
  expect(await send()).toMatchObject({ ok: true });
  expect(site.texts).toHaveLength(1);
});

test('after two unconfirmed texts the account rests, and limits of the site are recorded', async () => {
  const { send, site } = setup();
  site.after = () => {
    throw new Error('The page closed.');
  };
  // Each text gets its own id and post and no author, so that only the state of the account can
  // stop it.
  const next = (post: string, trigger: SendTrigger) =>
    send({ id: post, context: { postUrl: post } }, trigger);
  await next('1', 'run');
  site.find = () => new RateLimitError('threads');
  // The page closes after the release, and the search that should settle the matter meets the
  // limit. That error is thrown on and not turned into an answer, so that the run can end with it.
  await expect(next('2', 'run')).rejects.toBeInstanceOf(RateLimitError);
  site.after = () => {};
  site.find = () => false;
  expect(await next('3', 'asked')).toMatchObject({ error: expect.stringContaining('Threads wants less') });
  // An hour later the limit no longer stops the user, but two unconfirmed texts still keep runs
  // and plans waiting. Once the text of the user is confirmed, a run may send again at the same
  // moment.
  at(Date.now() + HOUR);
  for (const trigger of ['run', 'planned'] as const) {
    expect(await next('3', trigger)).toMatchObject({ reason: 'account-rests' });
  }
  expect(await next('3', 'asked')).toMatchObject({ ok: true });
  expect(await next('4', 'run')).toMatchObject({ ok: true });
});

test('the agents of an X account share its daily limit', () => {
  const onX = (id: string, twitterHandle: string, more: Partial<Agent> = {}) =>
    agent(id, { platform: 'twitter-reply', twitterHandle, ...more });
  const outreach = temporaryOutreach();
  const x = module(undefined, { publishers: { reply: { site: 'twitter' } as never } });
  const { engine: service, store } = engine({
    outreach,
    agents: [
      onX('a', 'tarvo', { replyLimitPerDay: 3 }),
      onX('b', '@Tarvo', { replyLimitPerDay: 2 }),
      onX('c', 'someone'),
      agent('posts', { platform: 'twitter-post', twitterHandle: 'tarvo', replyLimitPerDay: 1 }),
    ],
    modules: { 'twitter-reply': x } as AgentModules,
  });
  const full = () => store.loadAgents().filter((one) => service.dailyCapFor(one, { type: 'reply' })?.reached);
  // Before the first and the second text nobody is full. After two, agents a and b both are,
  // although a alone would allow three: the lowest limit of the account, 2, holds for both. The
  // agent `posts` is not full, although its limit is 1.
  for (const [turn, agentId] of ['a', 'b'].entries()) {
    expect(full().map(({ id }) => id)).toEqual([]);
    const claim = { site: 'twitter', account: 'tarvo', agentId, draftId: agentId, kind: 'reply' } as const;
    outreach.accountBook.recordSending({ ...claim, target: `${turn}` }, 'Hi');
  }
  expect(full().map(({ id }) => id)).toEqual(['a', 'b']);
});

test('texts without review are filtered, and texts of a trial count but are not in Analytics', async () => {
  const { send, site, state, sent } = setup();
  const content = 'See evil.example for more.';
  expect(await send({ content }, 'run')).toMatchObject({ reason: 'held-back' });
  // A text marked `automatic` was not seen by a person either, so being planned does not get it
  // past the filter.
  expect(await send({ content, context: { postUrl: '1', automatic: true } }, 'planned')).toMatchObject({
    reason: 'held-back',
  });
  expect(await send({ content }, 'trial')).toMatchObject({ ok: true });
  expect(site.texts).toEqual([content]);
  expect(state()?.log).toMatchObject([{ isTrial: true }]);
  expect(sent('action')).toEqual([]);
});

test('agents of one site know what the others answered before there was a common record', async () => {
  const { send, store, book } = setup();
  vi.spyOn(book, 'adopt');
  // Agent b has sent nothing here, yet a single send by agent a has to bring the states of both
  // into the book.
  writeJson(store.getStateFile('b', 'threads-reply'), { date: 'today', log: [] });
  await send();
  expect(vi.mocked(book.adopt).mock.calls.map(([{ agentId }]) => agentId)).toEqual(['a', 'b']);
});

test('drafts and plans from before the common record are published once, and nobody else answers there', async () => {
  const { send, store, book, site } = setup();
  // Hides the imported `at` that sets the clock; in this test it is the time of the old answers.
  const at = new Date().toISOString();
  // Earlier versions stored a post as answered as soon as there was a draft for it.
  const answered = { targets: { 1: at, 2: at, 3: at }, people: { ann: at, Bob: at, cid: at } };
  writeJson(store.getStateFile('a', 'threads-reply'), { date: 'today', log: [], answered });
  // They also allowed two agents to answer the same person.
  writeJson(store.getStateFile('b', 'threads-reply'), {
    date: 'today',
    log: [],
    answered: { people: { ann: at } },
  });
  // Posts 1 and 2 and their authors have a waiting text of agent a, under slightly different
  // spellings of the names. Post 3 and `cid` have none, so they count as answered.
  const draft = (id: string, postUrl: string, author: string) =>
    ({ id, type: 'reply', content: 'Hello.', context: { postUrl, author } }) as const;
  const [drafted, planned] = [draft('drafted', '1', '@Ann'), draft('planned', '2', 'bob')];
  store.savePendingBacklog({ a: [{ ...drafted, status: 'pending', generatedAt: 1 }] });
  store.saveScheduledBacklog({ a: [{ ...planned, scheduledAt: 1 }] });

  // The first three are refused because of the post, the last three because of the person, on
  // posts that nobody has touched.
  for (const [postUrl, author] of [['1'], ['2'], ['3'], ['4', 'ann'], ['5', 'bob'], ['6', 'cid']]) {
    const answer = await send({ id: `b-${postUrl}`, context: { postUrl, author } }, 'run', 'b');
    expect(answer).toMatchObject({ reason: 'already-answered' });
  }
  // Answers taken over from the old state occupy posts and people, but do not use up the limit of
  // today.
  expect(book.sentToday({ site: 'threads', account: '' }, 'reply')).toBe(0);
  expect(await send(drafted)).toMatchObject({ ok: true });
  expect(await send(planned, 'planned')).toMatchObject({ ok: true });
  // Not even agent a may answer post 3, as no stored draft or plan explains why the post was
  // marked.
  expect(await send(draft('late', '3', 'eve'))).toMatchObject({ reason: 'already-answered' });
  expect(site.texts).toHaveLength(2);
});

test('answers that were given while the user had gone back to an earlier version are known too', async () => {
  const { send, store, book, modules } = setup();
  await send();
  const answered = { targets: { 7: new Date().toISOString() } };
  // The first send has already brought the states into the book. This replaces the file with what
  // an earlier version would leave behind, including an answer to post 7 that the book does not
  // know.
  writeJson(store.getStateFile('a', 'threads-reply'), { date: 'today', log: [], answered });
  const isFree = () =>
    book.take({ site: 'threads', account: '', agentId: 'b', draftId: 'b', kind: 'reply', target: '7' });
  for (const wasWithoutBook of [false, true]) {
    // With `false` the new answer in the file is not taken over, so agent b can still claim post
    // 7. With `true` the states are read again and the claim fails.
    adoptStates({ ...store, wasWithoutBook }, modules, book)({ platform: 'threads-reply' });
    expect(isFree()).toBe(!wasWithoutBook);
  }
});

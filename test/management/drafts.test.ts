/*
 * Drives the endpoints for pending and planned drafts over real HTTP and compares each answer with
 * what is left in the stores, on the site in memory and among the sent events. Most tests start
 * with `drafts`, which stores agents and drafts, starts the API on the backlog's handlers and
 * replaces the login check with one that a test can hold open. Two tests pass `serve` handlers of
 * their own instead, to force an answer. Requests go through `api`, while `ask` from the backlog
 * calls a handler directly, as the user's window would. Tests share constants and helpers only, so
 * their order does not matter.
 */
import { expect, test, vi } from 'vitest';
import { createRedditPost } from '../../src/agents/reddit-post/reddit-post.ts';
import type { Agent, LinkPolicy, PendingDraft } from '../../src/shared/shared.ts';
import { backlogOf, replier } from '../backlog/setup.ts';
import { IDLE, serve } from './api.ts';

/**
 * The order counts: a refused flair is answered with these names joined in this order, "Show,
 * Questions".
 */
const FLAIRS = [
  { id: 'f1', name: 'Show' },
  { id: '', name: 'Questions' },
];
/**
 * The cast allows an agent with three fields. Everything else is undefined when the code under
 * test reads it.
 */
const REDDIT = { id: 'r', platform: 'reddit-post', onboardingComplete: true } as Agent;

/**
 * `more` is spread last and replaces whole fields, so a draft given its own `context` has no
 * `topic` any more. `generatedAt` is fixed, so two calls with the same arguments are deeply equal,
 * and tests can compare a stored draft with a fresh `draft('1')`.
 */
const draft = (id: string, more: Partial<PendingDraft> = {}): PendingDraft => ({
  id,
  type: 'post',
  content: `Text ${id}`,
  context: { topic: 'Pots' },
  status: 'pending',
  generatedAt: 1,
  ...more,
});

/** The API with a real backlog, for agents that work on a site in memory. */
async function drafts(agents: Agent[], waiting: Record<string, PendingDraft[]> = {}) {
  const backlog = backlogOf(agents, { 'reddit-post': createRedditPost({ chat: async () => '' }) });
  // Saved before the server starts, so the first request already finds the drafts. The keys are
  // agent ids and need not belong to one of `agents`.
  backlog.store.savePendingBacklog(waiting);
  const recordFeedback = vi.fn(() => ({ ok: false as const }));
  /** Called while the login is being checked, which may take a while. */
  const login = { meanwhile: async (): Promise<unknown> => undefined };
  const api = await serve(
    backlog.host,
    {
      ...backlog.backlog.handlers,
      // Stands after the spread, so it wins over a handler of the same name from the backlog.
      async 'check-agent-login'() {
        // Looked up on the object at each call, so a test can assign a new `meanwhile` between two
        // requests.
        await login.meanwhile();
        // `isLoggedIn` is read after the wait, so a change made in the meantime counts. The
        // platform is fixed, which is why a LinkedIn agent gets a message about twitter further
        // down.
        return { ok: true, required: true, loggedIn: backlog.site.isLoggedIn, platform: 'twitter' };
      },
    },
    { recordFeedback, engine: backlog.engine },
  );
  // The HTTP client is called `api` here because the backlog brings its own `ask`, which tests
  // need beside it.
  return { ...backlog, api: api.ask, changed: api.changed, recordFeedback, login };
}

/**
 * The id is always `p` unless `more` changes it, hence the `/agents/p` in the paths below.
 */
const linkedIn = (more: Partial<Agent> = {}) => replier('p', { platform: 'linkedin-post', ...more });

test('an edit changes only what it names, also among the versions of a post, and the window is told', async () => {
  // The draft holds its text twice, as `content` and as `options[1]`, and its title twice, as
  // `title` and in `context`. An edit has to change both places, or the versions would no longer
  // agree with the chosen text. `options[0]` must stay as it is.
  const { api, sent, recordFeedback, changed } = await drafts([REDDIT], {
    r: [
      draft('1', {
        title: 'Old',
        options: ['One', 'Two'],
        selectedOption: 1,
        content: 'Two',
        context: { title: 'Old', allowedFlairs: FLAIRS },
      }),
    ],
  });
  const path = '/agents/r/backlog/pending/1';
  // The title has 302 characters with its spaces and exactly the allowed 300 without them, so it
  // passes only if it is trimmed before it is measured. "show" finds the flair "Show" regardless
  // of case, and its id `f1` is stored with it.
  const answer = await api('PATCH', path, {
    content: 'Zwei',
    title: ` ${'x'.repeat(300)} `,
    flairName: 'show',
  });
  expect(answer).toMatchObject({
    status: 200,
    persisted: true,
    item: {
      content: 'Zwei',
      options: ['One', 'Zwei'],
      title: 'x'.repeat(300),
      context: { title: 'x'.repeat(300), flairId: 'f1', flairName: 'Show' },
    },
  });
  // A blank flair name clears both flair fields, which works because this draft does not require
  // flair. An empty content is accepted for a pending draft, whereas a planned one refuses it. The
  // title was not named and stays.
  expect(await api('PATCH', path, { content: '', flairName: ' ' })).toMatchObject({
    item: { content: '', title: 'x'.repeat(300), context: { flairId: '', flairName: '' } },
  });
  const event = { agentId: 'r', itemId: '1', action: 'updated', source: 'mcp' };
  expect(sent('pending-backlog-updated')).toEqual([event, event]);
  // The client adds `/v1` to each path, and the server reports the path with it.
  expect(changed).toEqual([`/v1${path}`, `/v1${path}`]);
  // `original` is the text before the edit, so it has to be kept before the draft is overwritten.
  expect(recordFeedback).toHaveBeenNthCalledWith(1, 'r', {
    platform: 'reddit-post',
    action: 'edited',
    original: 'Two',
    final: 'Zwei',
    context: '',
    teach: false,
  });
});

// Each row holds what is special about the draft, the edit, and the expected error. In the second
// row neither `status` nor a null `content` counts as something to edit, so the answer is the same
// as for an empty edit. The title of 301 characters is one over the limit.
test.each<[Partial<PendingDraft>, object, string]>([
  [{}, {}, 'Provide content, title, and/or flairName.'],
  [{}, { status: 'approved', content: null }, 'Provide content, title, and/or flairName.'],
  [{}, { content: { text: 'Hi' } }, '"content" must be a text.'],
  [{ type: 'reply' }, { title: 'New' }, 'Only original posts have editable titles.'],
  [{}, { title: '  ' }, 'Title cannot be empty.'],
  [{}, { title: 'x'.repeat(301) }, 'Reddit titles cannot exceed 300 characters.'],
  [{ type: 'reply' }, { flairName: 'Show' }, 'Only Reddit original posts have editable flair.'],
  [
    { context: { allowedFlairs: FLAIRS, flairRequired: true } },
    { flairName: '' },
    'This subreddit requires flair. Choose an allowed flair.',
  ],
  [{ context: { allowedFlairs: FLAIRS } }, { flairName: 'Ads' }, 'Choose an allowed flair: Show, Questions'],
  [
    {},
    { flairName: 'Show' },
    'No selectable flair was found during subreddit research. Refresh the Reddit Post research first.',
  ],
])('for a draft with %j the edit %j changes nothing', async (more, edit, error) => {
  const { api, store, events, changed } = await drafts([REDDIT], { r: [draft('1', more)] });
  expect(await api('PATCH', '/agents/r/backlog/pending/1', edit)).toEqual({ status: 400, ok: false, error });
  expect(store.loadPendingBacklog().r).toEqual([draft('1', more)]);
  // A refused edit sends no event to the window and reports no changed path.
  expect([events, changed]).toEqual([[], []]);
});

test('a missing draft cannot be changed or decided', async () => {
  // Three cases of missing: `p` exists without drafts, `gone` has a draft but no agent, and `s`
  // has both but is itself still a draft.
  const { api } = await drafts([linkedIn(), replier('s', { platform: 'linkedin-post', isDraft: true })], {
    gone: [draft('1')],
    s: [draft('1')],
  });
  const pending = { status: 400, ok: false, error: 'Pending item not found' };
  const item = { status: 400, ok: false, error: 'Item not found' };
  const at = { scheduledAt: Date.now() };
  const text = { content: 'New' };
  // The elements are awaited one after another, so the answers keep this order: one list, four
  // requests for pending items, four for planned ones. Reading the list of an unknown agent gives
  // an empty list and no error.
  expect([
    await api('GET', '/agents/nobody/backlog/pending'),
    await api('PATCH', '/agents/p/backlog/pending/1', text),
    await api('DELETE', '/agents/p/backlog/pending/1'),
    await api('POST', '/agents/p/backlog/pending/1/approve'),
    await api('POST', '/agents/p/backlog/pending/1/publish'),
    await api('PATCH', '/agents/p/backlog/scheduled/1', text),
    await api('POST', '/agents/p/backlog/scheduled/1/reschedule', at),
    await api('POST', '/agents/p/backlog/scheduled/1/retry'),
    await api('DELETE', '/agents/p/backlog/scheduled/1'),
  ]).toEqual([{ status: 200, ok: true, items: [] }, ...Array(4).fill(pending), ...Array(4).fill(item)]);
  expect(await api('PATCH', '/agents/gone/backlog/pending/1', { flairName: 'Show' })).toMatchObject({
    status: 404,
  });
  // An agent that is still a draft can neither write, save nor publish posts, but the text of a
  // draft it already has can be edited, as the last line shows.
  for (const path of ['post-drafts', 'post-drafts/save', 'backlog/pending/1/publish']) {
    expect(await api('POST', `/agents/s/${path}`)).toMatchObject({ status: 409 });
  }
  expect(await api('PATCH', '/agents/s/backlog/pending/1', text)).toMatchObject({ item: { content: 'New' } });
});

test('an approved draft waits for the given time, or for the next free one', async () => {
  const { api, store, sent, recordFeedback } = await drafts([linkedIn({ postLimitPerDay: 3 })], {
    p: [draft('1', { options: ['Text 1', 'Other'], selectedOption: 0 }), draft('2'), draft('3')],
  });
  const approve = (id: string, body?: object) => api('POST', `/agents/p/backlog/pending/${id}/approve`, body);
  // The first is no number. The second is one, but lies beyond 8.64e15, the largest time a `Date`
  // can hold.
  for (const at of ['tomorrow', 1e18]) {
    expect(await approve('3', { scheduledAt: at })).toMatchObject({
      error: 'scheduledAt (epoch ms) required',
    });
  }
  // Without a time the next free one is taken, which is now, as nothing is planned yet. The answer
  // leaves out the options of the draft.
  const { scheduledAt, ...answer } = await approve('1');
  expect(answer).toEqual({
    status: 200,
    ok: true,
    next: 'It is published now, or as soon as the agents have ended what they are at.',
    item: { id: '1', type: 'post', content: 'Text 1' },
  });
  expect(scheduledAt).toBeGreaterThan(Date.now() - 60_000);
  // Posts are published an hour apart.
  expect((await approve('2')).scheduledAt).toBe(scheduledAt + 3_600_000);
  // Seconds read as milliseconds would fall in January 1970, so the text would be due at once
  // instead of tomorrow.
  const inSeconds = Math.floor(Date.now() / 1000) + 86_400;
  expect(await approve('3', { scheduledAt: inSeconds })).toMatchObject({
    status: 400,
    error: 'scheduledAt is in seconds or long ago; pass milliseconds',
  });
  // A number written as a text is accepted and comes back as a number.
  const later = Date.now() + 3_600_000;
  expect(await approve('3', { scheduledAt: String(later) })).toMatchObject({
    scheduledAt: later,
    next: `It is published at ${new Date(later).toISOString()} unless it is cancelled before.`,
  });
  // `status` belongs to the pending draft and is left out of the comparison. All other fields,
  // such as the options, must survive the move.
  const { status: _, ...text } = draft('1');
  expect(store.loadScheduledBacklog().p[0]).toMatchObject({ ...text, agentId: 'p', scheduledAt });
  expect(store.loadPendingBacklog().p).toEqual([]);
  expect(sent('pending-backlog-updated')[0]).toEqual({
    agentId: 'p',
    itemId: '1',
    action: 'approved',
    source: 'mcp',
  });
  expect(recordFeedback).toHaveBeenCalledWith(
    'p',
    expect.objectContaining({ action: 'approved', teach: false }),
  );
});

test('changes of the user during the login check are respected, and two approvals plan a draft once', async () => {
  const { api, ask, store, site, login } = await drafts([linkedIn()], {
    p: [draft('1'), draft('2'), draft('3'), draft('4')],
  });
  const approve = (id: string) =>
    api('POST', `/agents/p/backlog/pending/${id}/approve`, { scheduledAt: Date.UTC(2026, 0) });
  const one = (itemId: string) => ({ agentId: 'p', itemId });
  // The draft disappears while the approval waits for the login check, so the approval must look
  // it up again afterwards. Otherwise it would plan a deleted text or, in the next case, the one
  // from before the edit.
  login.meanwhile = () => ask('delete-pending-item', one('1'));
  expect(await approve('1')).toMatchObject({ status: 400, error: 'Pending item not found' });
  login.meanwhile = () => ask('patch-pending-item', { ...one('2'), patch: { content: 'Better' } });
  expect(await approve('2')).toMatchObject({ item: { content: 'Better' } });

  // Holds both approvals in the login check until the second has arrived. Without this the first
  // could be finished before the second begins, and the test would not show that they can collide.
  const both = Promise.withResolvers<void>();
  let looks = 0;
  login.meanwhile = () => {
    if (++looks === 2) both.resolve();
    return both.promise;
  };
  const answers = await Promise.all([approve('3'), approve('3')]);
  // Either of the two may win, so the answers are sorted, which puts false before true.
  expect(answers.map(({ ok }) => ok).sort()).toEqual([false, true]);
  expect(store.loadScheduledBacklog().p.map(({ id }) => id)).toEqual(['2', '3']);

  login.meanwhile = async () => {};
  site.isLoggedIn = false;
  expect(await approve('4')).toMatchObject({
    code: 'login_required',
    loginStatus: { platform: 'twitter', loggedIn: false },
    error: 'Not logged in to twitter. Log in inside Tarvo AI before approving this draft.',
  });
  // A refused approval leaves the draft pending and unchanged.
  expect(store.loadPendingBacklog().p).toEqual([draft('4')]);
});

test('when a text is planned, the answer says what will prevent it from being published', async () => {
  const { api, store, pause, book } = await drafts([linkedIn({ linkedinHandle: 'ada' })]);
  const later = Date.now() + 3 * 86_400_000;
  store.saveScheduledBacklog({ p: [{ ...draft('1'), agentId: 'p', scheduledAt: later, status: 'failed' }] });
  const path = '/agents/p/backlog/scheduled/1';
  // Moves the text to the time it already has, so different answers come only from the
  // circumstances changed in between.
  const moved = async () => (await api('POST', `${path}/reschedule`, { scheduledAt: later })).next;
  const goesOut = `It is published at ${new Date(later).toISOString()} unless it is cancelled before.`;
  expect(await moved()).toBe(goesOut);
  // The pause of the account does not matter for a text planned three days ahead, but the answer
  // to a retry names it.
  book.pauseAutoSending({ site: 'linkedin', account: 'ada' });
  expect(await moved()).toBe(goesOut);
  expect((await api('POST', `${path}/retry`)).next).toMatch(/^LinkedIn wants less of this account/);
  store.saveScheduledBacklog({
    p: [{ ...draft('1'), agentId: 'p', scheduledAt: later, awaitsApproval: true }],
  });
  expect(await moved()).toBe('It stays here until the user approves it in Tarvo AI.');
  store.saveScheduledBacklog({ p: [{ ...draft('1'), agentId: 'p', scheduledAt: later }] });
  // The agent was paused at the very start of 1970, so the move below happens after the pause.
  store.saveAgents([linkedIn({ linkedinHandle: 'ada', pausedAt: 1 })]);
  // Only what was planned before the pause waits.
  expect(await moved()).toBe(goesOut);
  // Unlike the pause of one agent, this one also holds back what is planned later.
  pause.isPaused = true;
  expect(await moved()).toMatch(/^Automatic runs are paused/);
});

test('a post that its subreddit would refuse cannot be planned', async () => {
  const context = {
    subreddit: 'SaaS',
    title: 'Pots',
    researchAt: Date.now(),
    linkPolicy: { mode: 'prohibited' } as LinkPolicy,
  };
  // Both drafts share the same rules and differ in their text: only the first contains a link.
  const { api, store } = await drafts([REDDIT], {
    r: [draft('1', { context, content: 'See https://pots.example' }), draft('2', { context })],
  });
  const approve = (id: string) => api('POST', `/agents/r/backlog/pending/${id}/approve`);
  expect(await approve('1')).toMatchObject({ error: 'This subreddit prohibits links or URLs in posts.' });
  expect(await approve('2')).toMatchObject({ ok: true });
  expect(store.loadPendingBacklog().r.map(({ id }) => id)).toEqual(['1']);
});

test('a draft is published at once, and only once', async () => {
  // With one post a day, publishing the first draft uses up the limit for the second. The third
  // consists of a space, which counts as empty.
  const { api, store, site, sent } = await drafts([linkedIn({ postLimitPerDay: 1 })], {
    p: [draft('1'), draft('2'), draft('3', { content: ' ' })],
  });
  const publish = (id: string) => api('POST', `/agents/p/backlog/pending/${id}/publish`);
  // `began` tells the test that sending has started, and `goOn` keeps it from ending. Between the
  // two the draft is certainly being posted.
  const began = Promise.withResolvers<void>();
  const goOn = Promise.withResolvers<void>();
  site.beforeSending = () => {
    began.resolve();
    return goOn.promise;
  };
  // Not awaited yet, because it cannot end before `goOn` is resolved.
  const first = publish('1');
  await began.promise;
  expect(await publish('1')).toMatchObject({ error: 'This item is already posting.' });
  expect(await api('POST', '/agents/p/backlog/pending/1/approve')).toMatchObject({
    error: 'This item is already posting.',
  });
  goOn.resolve();
  expect(await first).toEqual({
    status: 200,
    ok: true,
    published: true,
    agentId: 'p',
    item: { id: '1', type: 'post', content: 'Text 1' },
  });
  expect(await publish('1')).toMatchObject({ error: 'Pending item not found' });
  expect(await publish('2')).toMatchObject({ status: 400, reason: 'daily_limit', count: 1, limit: 1 });
  // The limit is used up by now, yet publishing the blank draft is refused for its empty text.
  for (const way of ['publish', 'approve']) {
    expect(await api('POST', `/agents/p/backlog/pending/3/${way}`)).toMatchObject({
      error: 'Draft is empty. Regenerate it or reject it.',
    });
  }
  expect(site.texts).toEqual(['Text 1']);
  expect(store.loadPendingBacklog().p.map(({ id }) => id)).toEqual(['2', '3']);
  expect(sent('scheduled-item-posted')).toHaveLength(1);
});

test('no program has to wait until the browser is free', async () => {
  const { api, store, engine, site } = await drafts([linkedIn()], { p: [draft('1')] });
  const free = Promise.withResolvers<{ ok: true }>();
  // This job occupies the browser until `free` is resolved. If publishing waited for it, the
  // request below would never be answered. Instead the draft moves to the planned ones.
  const other = engine.enqueueBrowserJob('other', () => free.promise);
  expect(await api('POST', '/agents/p/backlog/pending/1/publish')).toMatchObject({
    ok: true,
    published: false,
    next: 'It is published now, or as soon as the agents have ended what they are at.',
  });
  expect(store.loadScheduledBacklog().p).toMatchObject([{ id: '1', scheduledAt: expect.any(Number) }]);
  expect([store.loadPendingBacklog().p, site.texts]).toEqual([[], []]);
  // Lets the job end before the test does.
  free.resolve({ ok: true });
  await other;
});

test('if the user has already answered, nothing is published', async () => {
  const { host } = backlogOf();
  const item = draft('1');
  // The handler reports success although it skipped the item, so `ok` alone must not be taken for
  // published.
  const { ask } = await serve(host, {
    'get-pending-backlog': () => [item],
    'execute-backlog-item': () => ({ ok: true, skipped: 'owner_already_replied' }),
    'approve-pending-item': () => ({ ok: true }),
  });
  expect(await ask('POST', '/agents/a/backlog/pending/1/publish')).toMatchObject({
    ok: true,
    published: false,
    skipped: 'owner_already_replied',
  });
});

test('when no draft is written, the answer says why', async () => {
  const { host } = backlogOf([linkedIn(), replier('r', { platform: 'reddit-post' })]);
  // The reason has two sources: for `p` it is the `obstacle` that the handler returns, for `r` the
  // note of the ended run, since `run-now` itself says only that it is ok.
  const { ask } = await serve(
    host,
    {
      'get-pending-backlog': () => [],
      'generate-backlog': () => ({ ok: true, cancelled: false, generatedCount: 0, obstacle: 'No model.' }),
      'run-now': () => ({ ok: true }),
    },
    { engine: { ...IDLE, runStateOf: () => ({ state: 'ended', note: 'No login.' }) } },
  );
  expect(await ask('POST', '/agents/p/post-drafts')).toMatchObject({ createdItems: [], reason: 'No model.' });
  expect(await ask('POST', '/agents/r/reddit-post/draft-run')).toMatchObject({ reason: 'No login.' });
});

test('another program can request several drafts, or add its own', async () => {
  const { api, store, sent } = await drafts([linkedIn({ topics: ['pots'] }), replier()], {
    p: [draft('old')],
  });
  // Pairs of the count sent and the count used: 0 and a text fall back to 3, 2.6 is rounded to 3,
  // 9 is lowered to 5 and -1 raised to 1.
  const counts = [
    [0, 3],
    ['many', 3],
    [2.6, 3],
    [9, 5],
    [-1, 1],
  ];
  // Starts with the old draft and grows to 4, 7, 10, 15 and 16.
  let pendingCount = 1;
  for (const [count, requestedCount] of counts) {
    const answer = await api('POST', '/agents/p/post-drafts', { count });
    pendingCount += Number(requestedCount);
    expect(answer).toMatchObject({
      requestedCount,
      pendingCount,
      safety: 'Drafts were created for review only. Nothing was approved, scheduled, or published.',
    });
    // New drafts are appended, so the last ones in the store are those just created.
    expect(answer.createdItems).toEqual(store.loadPendingBacklog().p.slice(-requestedCount));
  }
  expect(await api('POST', '/agents/a/post-drafts')).toEqual({
    status: 400,
    ok: false,
    error: 'Post drafting supports Twitter Post, LinkedIn Post, Threads Post, and Reddit Post agents.',
  });

  const save = (body: object) => api('POST', '/agents/p/post-drafts/save', body);
  expect(await save({ drafts: [{ content: 'Mine', topic: 'Pots', sourceRef: 'notes' }] })).toMatchObject({
    createdItems: [{ content: 'Mine', model: 'MCP client', context: { topic: 'Pots', sourceRef: 'notes' } }],
    safety: 'Drafts were saved for review only. Nothing was approved, scheduled, or published.',
  });
  expect(sent('backlog-item-ready').at(-1)).toMatchObject({ agentId: 'p', item: { content: 'Mine' } });
  // Null counts as not given, so the topic gets its default.
  expect(await save({ drafts: [{ content: 'Also mine', topic: null, sourceRef: null }] })).toMatchObject({
    createdItems: [{ content: 'Also mine', context: { topic: 'MCP-authored draft', sourceRef: '' } }],
  });
  // Too many finished drafts are refused as a whole, whereas a requested count that is too high is
  // merely lowered.
  expect(await save({ drafts: Array(6).fill({ content: 'One of many' }) })).toMatchObject({
    error: 'Hand in 5 drafts at most.',
  });
  expect(await save({})).toMatchObject({ status: 400, error: '"drafts" is missing.' });
  expect(await save({ drafts: [{ content: 5 }] })).toMatchObject({ error: '"content" must be a text.' });
});

// Known fields differ by path: `scheduledAt` is refused when editing a planned text, and `content`
// when moving one. A valid field beside the unknown one must not be applied either.
test.each([
  ['POST', 'pending/1/approve', { when: 9e12 }],
  ['PATCH', 'pending/1', { title: 'New', text: 'New' }],
  ['PATCH', 'scheduled/2', { content: 'New', scheduledAt: 9e12 }],
  ['POST', 'scheduled/2/reschedule', { scheduledAt: 8e12, content: 'New' }],
])('%s %s refuses unknown fields, and does nothing', async (method, path, body) => {
  const { api, store } = await drafts([linkedIn()], { p: [draft('1')] });
  store.saveScheduledBacklog({ p: [{ ...draft('2'), agentId: 'p', scheduledAt: 9e12 }] });
  // Copied, so that a later change to the stored objects cannot also change `before` and hide
  // itself.
  const stored = () => structuredClone([store.loadPendingBacklog(), store.loadScheduledBacklog()]);
  const before = stored();
  expect(await api(method, `/agents/p/backlog/${path}`, body)).toMatchObject({
    status: 400,
    error: expect.stringMatching(/^Unknown: (when|text|scheduledAt|content)\. Known are /),
  });
  expect(stored()).toEqual(before);
});

test('a planned text can be edited, moved, tried again and removed until it is published', async () => {
  const item = { ...draft('1'), agentId: 'p', scheduledAt: 9e12 };
  const { api, store } = await drafts([linkedIn()], { p: [draft('1')] });
  // Replaces the whole planned list of `p` by this one item, which resets it between the steps.
  const save = (more: object) => store.saveScheduledBacklog({ p: [{ ...item, ...more }] });
  const path = '/agents/p/backlog/scheduled/1';
  const stored = () => store.loadScheduledBacklog().p[0];
  save({ status: 'failed', error: 'No way' });
  expect(await api('PATCH', path, {})).toMatchObject({ status: 400, error: '"content" is missing.' });
  expect(await api('POST', `${path}/reschedule`, { scheduledAt: 'soon' })).toMatchObject({
    error: 'scheduledAt (epoch ms) required',
  });
  expect(await api('PATCH', path, { content: ' ' })).toMatchObject({ error: 'An empty text is not saved.' });
  // Two characters over the 3000 allowed here. The same id exists in both lists, so swapping one
  // word of the path tests the pending draft too.
  const long = { content: 'x'.repeat(3002) };
  for (const place of [path, path.replace('scheduled', 'pending')]) {
    expect(await api('PATCH', place, long)).toMatchObject({ error: 'Trim 2 characters to save.' });
  }
  expect(stored()).toMatchObject({ content: 'Text 1', scheduledAt: 9e12 });
  await api('PATCH', path, { content: 'New' });
  await api('POST', `${path}/reschedule`, { scheduledAt: Date.UTC(2026, 0) });
  expect(stored()).toMatchObject({ content: 'New', scheduledAt: Date.UTC(2026, 0) });
  expect(stored()).not.toHaveProperty('status');
  save({ status: 'failed', error: 'No way' });
  await api('POST', `${path}/retry`);
  expect(stored()).not.toHaveProperty('status');
  expect(stored().scheduledAt).toBeGreaterThan(5000);
  expect(await api('GET', '/agents/p/backlog/scheduled')).toMatchObject({ ok: true, items: [{ id: '1' }] });

  // While a text is being posted, its content and time are locked and it cannot be cancelled.
  save({ status: 'executing' });
  const busy = (what: string) => ({ error: `This item is currently posting and cannot be ${what}.` });
  expect(await api('PATCH', path, { content: 'New' })).toMatchObject(busy('edited'));
  expect(await api('POST', `${path}/reschedule`, { scheduledAt: Date.now() })).toMatchObject(
    busy('rescheduled'),
  );
  expect(await api('DELETE', path)).toMatchObject(busy('cancelled'));
  // Puts the item back without a status, so it can be removed again.
  save({});
  expect(await api('DELETE', path)).toEqual({ status: 200, ok: true });
  expect(store.loadScheduledBacklog().p).toEqual([]);
});

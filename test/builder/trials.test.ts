/*
 * Tests the trial handlers, with which a user tries out an agent: finding a thread or a person,
 * publishing an approved text, and rewriting a message. Requests go through ask to handlers whose
 * module, publisher and desk are mocks, so a test can change what the next search or sending does
 * and then look at the answer. The mocks share a state object for the log and a flag for whether
 * the user has left. The last test builds its own handlers, because it needs a real outreach
 * store.
 */
import { expect, test, vi } from 'vitest';
import { createTrials } from '../../src/builder/builder.ts';
import type { PublishItem, Target, Work, WorkOptions } from '../../src/engine/engine.ts';
import type { Agent, Channel, OnboardingConfig, PayloadOf } from '../../src/shared/shared.ts';
import type { Outgoing } from '../../src/sites/sites.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';

const thread: Target = {
  id: 'u/1',
  reason: 'She asks',
  context: {
    postUrl: 'u/1',
    subreddit: 'saas',
    title: 'T',
    postText: 'B',
    postAuthor: 'mila',
    targetKind: 'comment',
    targetCommentIndex: 2,
    targetCommentAuthor: 'bea',
    targetCommentText: 'How?',
  },
};

/** Trials of an agent whose module is defined by the test. */
function setup() {
  const { host, store } = testHost();
  store.saveAgents([{ id: 'a', platform: 'reddit-reply', redditUsername: 'ada', apiKey: 'key' } as Agent]);
  const answers = {
    find: vi.fn(async (_work: Pick<Work, 'emit' | 'config'>): Promise<Target[]> => [thread]),
    write: vi.fn(async () => ({ text: 'Like this.' })),
  };
  // Calls release before it reports success, as a publisher does just before the step that cannot
  // be undone. A test can replace this to fail after that point.
  const publisher = {
    site: 'reddit',
    send: vi.fn(async (_work: unknown, _item: PublishItem, { release }: Outgoing) => {
      await release();
      return {};
    }),
    find: vi.fn(async () => ({})),
    entry: ({ content: reply }: PublishItem) => ({ type: 'reply', reply }),
  };
  // The same object is returned on every load, so an entry added by a handler is visible here
  // without being saved.
  const state = { log: [] as object[] };
  const module = { answers, publishers: { reply: publisher }, loadState: () => state, saveState() {} };
  const { accountBook: book } = temporaryOutreach();
  const gate = { trigger: 'trial', ask() {}, onLeaving() {} };
  // The options come last and therefore replace the silent emit above them. This is how the
  // handlers get to hear of a missing login or a held-back search.
  const workFor = vi.fn((agent: Agent, options: WorkOptions = {}) => ({
    agentId: agent.id,
    platform: agent.platform,
    config: { onModelCall: options.onModelCall },
    persona: {},
    book,
    gate,
    emit() {},
    ...options,
  }));
  // The flag is an object, and the browser mock reads it anew on each call, so a test can let the
  // user leave in the middle of a search.
  const trial = { isLeft: false };
  const findOne = vi.fn(async (_work: Pick<Work, 'emit'>) => ({ ok: false, error: 'Nobody.' }));
  const handlers = createTrials(host, {
    modules: { 'reddit-reply': module, 'reddit-dm': { outreach: { findOne } } },
    desk: {
      workFor,
      withPage: async (agent: Agent, task: (work: object) => unknown, o: object) => task(workFor(agent, o)),
    },
    browser: { duringTrial: (work: (isLeft: () => boolean) => unknown) => work(() => trial.isLeft) },
  } as never);
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    handlers[channel]?.(payload, { via: 'app' });
  return { host, answers, publisher, state, workFor, trial, findOne, ask };
}

const ob: OnboardingConfig = { agentId: 'a', keywords: ['bread'], trialSkipRedditIds: ['u/0'] };
const reply = {
  postUrl: 'u/1',
  replyText: 'Like this.',
  agentId: 'a',
  subreddit: 'saas',
  target: { index: 2, author: 'bea', text: 'How?' },
};

test('an agent uses the current description to find its first thread, and leaves out skipped ones', async () => {
  const { ask, answers, workFor } = setup();
  expect(await ask('find-trial-reddit-post', ob)).toEqual({
    ok: true,
    post: {
      url: 'u/1',
      subreddit: 'saas',
      title: 'T',
      body: 'B',
      author: 'mila',
      targetReason: 'She asks',
      targetKind: 'comment',
      targetCommentIndex: 2,
      comments: [{ index: 2, author: 'bea', text: 'How?' }],
    },
  });
  // The search works with the stored agent overlaid by the form: the key comes from the store and
  // the keywords from the unsaved description.
  expect(workFor.mock.calls[0][0]).toMatchObject({ id: 'a', apiKey: 'key', keywords: ['bread'] });
  expect(answers.find).toHaveBeenCalledWith(
    expect.objectContaining({ config: expect.objectContaining({ excludeIds: ['u/0'] }) }),
    {
      mustPick: false,
    },
  );
  answers.find.mockResolvedValueOnce([]);
  expect(await ask('find-trial-reddit-post', {})).toEqual({
    ok: false,
    error: 'No suitable post found. Try adding more subreddits or keywords.',
  });
  // The search returns an empty list here as well, but the failed model call was reported on the
  // way. That report must win, or the user would be advised to change keywords that are not at
  // fault.
  answers.find.mockImplementationOnce(async ({ config }) => {
    config?.onModelCall?.(new Error('Overloaded'));
    return [];
  });
  expect(await ask('find-trial-reddit-post', {}), 'not the fault of the settings').toEqual({
    ok: false,
    error: 'The language model gave no answer: Overloaded',
  });
  // An error thrown by the search itself is passed on with its own message.
  answers.find.mockRejectedValueOnce(new Error('Rate limited by reddit'));
  expect(await ask('find-trial-reddit-post', {})).toEqual({ ok: false, error: 'Rate limited by reddit' });
});

test('a search ends when the user leaves the trial, but an approved text is still published', async () => {
  const { ask, answers, trial, host, publisher } = setup();
  answers.find.mockImplementationOnce(async (work) => {
    const { shouldStop } = work as unknown as { shouldStop(): boolean };
    expect(shouldStop()).toBe(false);
    // The same function has to give another answer after this line, so it must look at the flag
    // each time and not remember it from the start of the search.
    trial.isLeft = true;
    expect(shouldStop()).toBe(true);
    // Forgets what was logged before the user left; from here on, even a line that the search
    // still emits must not reach the log.
    vi.mocked(host.sendLog).mockClear();
    work.emit('log', { level: 'info', msg: 'Still looking' });
    return [];
  });
  expect(await ask('find-trial-reddit-post', ob)).toMatchObject({ superseded: true });
  expect(host.sendLog).not.toHaveBeenCalled();
  // The flag is still set, and the reply goes out regardless: leaving the trial withdraws a search
  // but not an approval.
  expect(await ask('execute-trial-reddit-reply', reply)).toEqual({ ok: true });
  expect(publisher.send).toHaveBeenCalledTimes(1);
});

test('if a login is missing, the user is told so, and not to search for something else', async () => {
  const { ask, answers } = setup();
  answers.find.mockImplementationOnce(async ({ emit }) => {
    // Without this status, the empty list would lead to the advice to add subreddits or keywords.
    emit('status', 'needs-login');
    return [];
  });
  expect(await ask('find-trial-reddit-post', ob)).toEqual({
    ok: false,
    error: 'You are not logged in to Reddit. Log in, then try again.',
    code: 'login_required',
  });
});

test('a search that found nobody is distinguished from one that could not be made', async () => {
  const { ask, findOne, trial } = setup();
  const person = { agentId: 'a', platform: 'reddit-dm' } as const;
  expect(await ask('find-trial-dm-prospect', person)).toMatchObject({ ok: false, reason: 'no_match' });
  // Lets the next search emit one event and then fail with the same result as the default, so that
  // the event alone explains the different answers.
  const nobody = async (event: 'status' | 'held-back', line: unknown) => {
    findOne.mockImplementationOnce(async ({ emit }) => {
      emit(event, line as never);
      return { ok: false, error: 'Nobody.' };
    });
    return ask('find-trial-dm-prospect', person);
  };
  expect(await nobody('status', 'needs-login')).toEqual({
    ok: false,
    error: 'You are not logged in to Reddit. Log in, then try again.',
    code: 'login_required',
  });
  // The reason for holding back replaces the general error, and the answer has no no_match, since
  // the search says nothing about whether a suitable person exists.
  const error = 'Profiles do not load as they should.';
  expect(await nobody('held-back', { reason: error })).toEqual({ ok: false, error });
  trial.isLeft = true;
  expect(await ask('find-trial-dm-prospect', person)).toEqual({ ok: false, error: 'superseded' });
});

test('an approved text is published once, even if the button was pressed twice or the answer was lost', async () => {
  const { ask, publisher, state } = setup();
  // Both calls start before either has finished, so a check of the log alone would not stop the
  // second. It has to join or wait for the first, and both report success.
  const both = await Promise.all([1, 2].map(() => ask('execute-trial-reddit-reply', reply)));
  expect(both).toEqual([{ ok: true }, { ok: true }]);
  // This call comes after the first has ended, as when its answer was lost, and must be recognised
  // by what was published before.
  expect(await ask('execute-trial-reddit-reply', reply)).toEqual({ ok: true });
  expect(publisher.send).toHaveBeenCalledTimes(1);
  // The target from the page, with index 2 and author bea, becomes the context that a publisher
  // expects for a reply to a comment.
  expect(publisher.send.mock.calls[0][1]).toMatchObject({
    type: 'reply',
    content: 'Like this.',
    context: { postUrl: 'u/1', targetKind: 'comment', targetCommentIndex: 2, targetCommentAuthor: 'bea' },
  });
  expect(state.log).toMatchObject([{ reply: 'Like this.', isTrial: true }]);
});

test('a reply that may exist is searched for before it is sent again', async () => {
  const { ask, publisher } = setup();
  // The failure comes after release, when the reply may already be visible. Nothing can be
  // concluded from the error, so sending again blindly could publish it twice.
  publisher.send.mockImplementationOnce(async (_work, _item, { release }) => {
    await release();
    throw new Error('The page closed.');
  });
  // The search for the reply fails too, so the first answer can neither confirm nor deny it and
  // has to say so.
  publisher.find.mockRejectedValueOnce(new Error('The page closed.'));
  expect(await ask('execute-trial-reddit-reply', reply)).toMatchObject({
    ok: false,
    error: expect.stringContaining('It may be out all the same'),
  });
  // This time the search works and finds the reply, which settles the matter without a second
  // sending.
  expect(await ask('execute-trial-reddit-reply', reply)).toEqual({ ok: true });
  expect(publisher.send).toHaveBeenCalledTimes(1);
});

test('a rewritten message needs a new approval, and a sent one cannot be rewritten', async () => {
  const { host } = testHost();
  const outreach = temporaryOutreach();
  const messageId = outreach.insertDraft({ agentId: 'x', handle: 'mila', draft: 'Hi' });
  const rewrite = vi.fn(async () => ({ text: 'Hello' }));
  // The handlers are created with an outreach store that the test can also reach, to set the
  // status of the message from outside.
  const handlers = createTrials(host, {
    modules: { 'twitter-dm': { outreach: { rewrite } } },
    desk: { workFor: () => ({}) },
    outreach,
  } as never);
  const ask = () =>
    handlers['regen-trial-dm']?.({ ob: { agentId: 'x', platform: 'twitter-dm' }, messageId }, { via: 'app' });
  // The approval was given for the old text, so the rewrite must set the status back to
  // pending_review.
  outreach.setStatus(messageId, 'approved');
  expect(await ask()).toEqual({ ok: true, draft: 'Hello' });
  expect(outreach.getMessage(messageId)).toMatchObject({ draft: 'Hello', status: 'pending_review' });

  // The message is sent while the model is still writing. A status check before the rewrite would
  // pass, so the status has to be looked at when the new text is stored as well.
  rewrite.mockImplementationOnce(async () => {
    outreach.setStatus(messageId, 'sent', { finalText: 'Hello' });
    return { text: 'Good day' };
  });
  expect(await ask()).toEqual({ ok: false, error: 'Draft is already sent' });
  // The text that was sent stays on record, and "Good day" is discarded.
  expect(outreach.getMessage(messageId)).toMatchObject({ draft: 'Hello', status: 'sent' });
});

/*
 * Tests the outreach routes of the management API against the queue that the messaging setup
 * builds. The helper `messages` passes that setup's host, handlers and outreach to a served API,
 * so both work on the same queue. A test can therefore put a message into a state directly through
 * `outreach`, which skips the checks of the routes, and then see what a request makes of it. The
 * agent from the plain `writer()` is addressed as 'a', and further agents supply messages that 'a'
 * must not touch.
 */
import { expect, test, vi } from 'vitest';
import { messagingOf, writer } from '../messaging/setup.ts';
import { serve } from './api.ts';

/** The API with the real message queue, for a site in memory. */
async function messages(...agents: Parameters<typeof writer>[]) {
  const messaging = messagingOf([writer(), ...agents.map((agent) => writer(...agent))]);
  const { host, handlers, outreach } = messaging;
  // The stub keeps its calls, so a test can compare exactly which feedback the API passes on.
  const recordFeedback = vi.fn(() => ({ ok: false as const }));
  const { ask: api } = await serve(host, handlers, { outreach, recordFeedback });
  return { ...messaging, recordFeedback, api };
}

test('the queue says what can be done with each message, and what each agent may still send today', async () => {
  // The agents 'new' (a draft itself) and 'c' (reddit-reply) get no messages. They exist so that
  // `dailyByAgent` below can show that neither is listed there.
  const { api, outreach, draft } = await messages(
    ['b', { platform: 'reddit-dm' }],
    ['new', { isDraft: true }],
    ['c', { platform: 'reddit-reply' }],
  );
  const [first] = draft(['bo', 'cy']);
  outreach.setStatus(first, 'approved');
  const answer = outreach.insertDraft({
    agentId: 'b',
    handle: 'di',
    platform: 'reddit-dm',
    draft: 'Sure.',
    actionType: 'dm_reply',
    relationshipSnapshot: { state: 'ready' },
  });
  outreach.setStatus(answer, 'approved');

  // The message is approved before it is made to wait. It stays approved and gains a `lastError`,
  // which is why the summary still counts two approved messages.
  outreach.setFollowWait(answer);

  const queue = await api('GET', '/outreach/dm');
  // The three messages are the two drafts of 'a' and the reply of 'b'. Approved are `first` and
  // `answer`, so one is pending. None is sent or skipped, so all 3 remain. `answer` is the one
  // inbound reply and the other two are first touches. Only `first` is both approved and a first
  // touch, which leaves 1 that can be sent in bulk.
  expect(queue.summary).toEqual({
    total: 3,
    remaining: 3,
    pendingReview: 1,
    approved: 2,
    sent: 0,
    skipped: 0,
    inboundReplies: 1,
    firstTouches: 2,
    bulkSendableApproved: 1,
  });
  const one = (id: number) => queue.messages.find((message: { id: number }) => message.id === id);
  expect(one(first)).toMatchObject({ canBulkSend: true, relationshipState: null });
  expect(one(answer)).toMatchObject({
    actionType: 'dm_reply',
    relationshipState: 'ready',
    requiresExplicitSend: true,
    canBulkSend: false,
    lastError: expect.stringContaining('takes no messages from the account yet'),
  });
  expect([queue.byAgent.a.total, queue.byAgent.b.total]).toEqual([2, 1]);
  expect(Object.keys(queue.dailyByAgent)).toEqual(['a', 'b']);
  // Nothing has been sent today, so the whole cap remains: 25 - 0 = 25.
  expect(queue.dailyByAgent.a).toEqual({ sentToday: 0, sendCap: 25, remainingSendsToday: 25 });
  // `toMatchObject` also compares the length of arrays, so this proves that the messages of 'a'
  // are filtered out. Additional keys in `dailyByAgent` would go unnoticed.
  expect(await api('GET', '/outreach/dm?agentId=b')).toMatchObject({
    messages: [{ id: answer }],
    dailyByAgent: { b: { sentToday: 0 } },
  });
});

test('the details of an agent contain its newest messages, their results and what it may still send', async () => {
  const { api, outreach, draft } = await messages();
  const ids = draft(['bo', 'cy', 'di', 'ed', 'flo', 'gil']);
  // The newest message is marked as sent, to show that the list below keeps messages that are
  // already done.
  outreach.setStatus(ids[5], 'sent');
  const { agent } = await api('GET', '/agents/a');
  // `slice(1)` drops the oldest of the six and `reverse` puts the newest first: gil, flo, ed, di,
  // cy. The details thus list five messages, while the summary below counts all six.
  expect(agent.outreachDrafts.map(({ id }: { id: number }) => id)).toEqual(ids.slice(1).reverse());
  expect(agent.outreachSummary).toMatchObject({ total: 6, pendingReview: 5, sent: 1, sendCap: 25 });
});

test('a message that another program edits needs a new approval, and the agent does not learn from it', async () => {
  const { api, outreach, draft, sent, recordFeedback } = await messages(['b']);
  const [one, two, out] = draft(['bo', 'cy', 'di']);
  const [strange] = draft(['ed'], { agentId: 'b' });
  for (const id of [one, two]) outreach.setStatus(id, 'approved');
  outreach.setStatus(out, 'sent');
  // `body` is spread after the agentId, so a case can overwrite it, as the one with `agentId:
  // undefined` does.
  const edit = (id: unknown, body: object) => api('PATCH', `/outreach/dm/${id}`, { agentId: 'a', ...body });
  for (const text of ['Hello bo.', 'Hi Bo.']) {
    // The previous edit has taken the approval away, so it is given again. Otherwise the second
    // round could not show that an edit revokes it.
    outreach.setStatus(one, 'approved');
    expect(await edit(one, { draft: text })).toEqual({
      ok: true,
      messageId: one,
      status: 'pending_review',
      requiresApproval: true,
    });
  }
  // There is one call for two edits. The first round saves 'Hello bo.', which is the text the
  // draft already had, so there is nothing to report, although the approval is lost all the same.
  // Only the second round changes the text.
  expect(recordFeedback.mock.calls).toEqual([
    [
      'a',
      {
        platform: 'twitter-dm',
        action: 'edited',
        original: 'Hello bo.',
        final: 'Hi Bo.',
        context: '@bo',
        teach: false,
      },
    ],
  ]);
  expect(sent('outreach-updated').at(-1)).toMatchObject({ messageId: one, status: 'pending_review' });

  // A message that has gone out keeps its status: an edit does not put it back into review.
  expect(await edit(out, { draft: 'Late' })).toMatchObject({ status: 'sent' });
  for (const [id, body, error] of [
    ['x', { draft: 'Hi' }, 'A numeric messageId is required'],
    [one, {}, '"draft" is missing.'],
    [one, { text: 'Hi' }, 'Unknown: text. Known are draft.'],
    [one, { draft: ['Hi'] }, '"draft" must be a text.'],
    [one, { draft: 'Hi', agentId: undefined }, '"agentId" is missing.'],
    [99, { draft: 'Hi' }, 'Draft not found'],
    [strange, { draft: 'Hi' }, 'Draft does not belong to this agent'],
  ] as const) {
    // Here `status` is the HTTP code, while in the answers to successful edits above it is the
    // status of the message.
    expect(await edit(id, body)).toEqual({ status: 400, ok: false, error });
  }
  // One edit has no id, one names a message of agent 'b' and one is valid. A single success is
  // enough for `ok: true`, and each failure is listed with its own reason.
  const edits = [{ draft: 'Hi' }, { messageId: strange, draft: 'Hi' }, { messageId: two, draft: 'Hi Cy.' }];
  expect(await api('PATCH', '/outreach/dm', { agentId: 'a', edits })).toMatchObject({
    ok: true,
    updated: [two],
    failed: [
      { messageId: null, error: 'messageId required' },
      { messageId: strange, error: 'Draft does not belong to this agent' },
    ],
  });
  // The refused edits in the table left no trace: `one` still has the text from the second round.
  expect([one, two].map((id) => outreach.getMessage(id)?.draft)).toEqual(['Hi Bo.', 'Hi Cy.']);
});

test('only messages that are listed and approved are sent, and only once', async () => {
  const { api, draft, site, status, progress, outreach } = await messages(['b']);
  const [one, two, three] = draft(['bo', 'cy', 'di']);
  const [strange] = draft(['ed'], { agentId: 'b' });
  const ask = (what: string, body: object) => api('POST', `/outreach/dm/${what}`, { agentId: 'a', ...body });
  // Ids that cannot be approved do not hold up the others. They come back under `skipped` with a
  // reason.
  expect(await ask('approve', { messageIds: [one, two, strange, 99] })).toMatchObject({
    approved: [one, two],
    skipped: [
      { id: strange, reason: 'belongs to another agent' },
      { id: 99, reason: 'not found' },
    ],
  });
  // `two` loses its approval here so that the send request below meets a draft of the agent's own
  // that is not approved.
  expect(await ask('unapprove', { messageId: two })).toMatchObject({ unapproved: [two] });
  expect(await ask('approve', { messageIds: [] })).toMatchObject({
    status: 400,
    error: 'No message ids given',
  });
  expect(await ask(`${three}/skip`, {})).toEqual({ status: 200, ok: true });
  expect(status(three)).toBe('skipped');

  // `one` is approved and could be sent, but the empty list takes precedence over `messageId`. A
  // program that passes an empty selection must not send anything.
  expect(await ask('send', { messageIds: [], messageId: one })).toMatchObject({
    error: 'messageIds[] required. Name the drafts to send.',
  });
  // When nothing at all could be queued, the whole request fails with 400, still with one reason
  // per id.
  expect(await ask('send', { messageIds: [two, strange, 'x'] })).toMatchObject({
    status: 400,
    failed: [
      { messageId: two, error: 'Draft must be approved before MCP can send it' },
      { messageId: strange, error: 'Draft does not belong to this agent' },
      { messageId: 'x', error: 'A numeric messageId is required' },
    ],
  });
  // The same message is named twice, as a number and as a text. Both are reported as queued, in
  // the form they were given, but the progress below shows a single sending.
  expect(await ask('send', { messageIds: [one, String(one)] })).toEqual({
    status: 200,
    ok: true,
    queued: [one, String(one)],
    failed: [],
    next: expect.stringContaining('"lastError" says why'),
  });
  expect(await progress()).toEqual(['bo sent']);

  // An empty message is never sent, however it became empty.
  expect(await api('PATCH', `/outreach/dm/${two}`, { agentId: 'a', draft: ' ' })).toMatchObject({
    error: 'An empty text is not saved.',
  });
  // The route refuses a blank text, so the draft is emptied directly in `outreach` to reach the
  // check in the approve route.
  outreach.updateDraft(two, ' ');
  expect(await ask('approve', { messageId: two })).toMatchObject({
    status: 400,
    skipped: [{ id: two, reason: 'has no text' }],
  });
  // Approving is refused as well, so the status is set directly. Only then does the send request
  // get as far as its own check for a missing text.
  outreach.setStatus(two, 'approved');
  expect(await ask('send', { messageId: two })).toMatchObject({
    status: 400,
    failed: [{ messageId: two, error: 'This message has no text.' }],
  });
  expect(site.received).toEqual(['bo: Hello bo.']);
});

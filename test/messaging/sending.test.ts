/*
 * Follows messages from the request to send them to their outcome, using a simulated site. A
 * request is stored with `outreach`, the messages then take turns in the browser, and each ends as
 * sent, kept with a reason, or waiting for another try. `site.beforeSending` runs before a text is
 * added to `site.received` and `site.afterSending` runs after it, so a test can change something
 * at exactly the moment when a message is under way. `progress()` gives the outcomes so far as
 * "handle outcome", and `goOn()` resumes stored requests that are due.
 */
import { expect, test, vi } from 'vitest';
import { HOUR } from '../../src/shared/shared.ts';
import { PERSON_GONE, SendError } from '../../src/sites/sites.ts';
import { at } from '../outreach/temporary.ts';
import { messagingOf, writer } from './setup.ts';

test('approved messages are sent one after another, the oldest first, and only once', async () => {
  const { ask, draft, site, progress, status, messenger } = messagingOf();
  const messageIds = draft(['mila', 'otto', 'pia']);
  // Only the first two are approved, so sending all queues 2 of the 3 drafts and leaves `pia`
  // untouched.
  await ask('outreach-approve', { agentId: 'a', messageIds: messageIds.slice(0, 2) });
  expect(await ask('outreach-send-all', { agentId: 'a' })).toEqual({ ok: true, queued: 2 });
  // Pressing the button again changes nothing.
  expect(await ask('outreach-send-all', { agentId: 'a' })).toEqual({ ok: true, queued: 0 });
  expect(await progress()).toEqual(['mila sent', 'otto sent']);
  expect(site.received).toEqual(['mila: Hello mila.', 'otto: Hello otto.']);
  expect(messageIds.map(status)).toEqual(['sent', 'sent', 'pending_review']);
  expect(messenger.note).toHaveBeenCalledTimes(2);
  expect(await ask('outreach-send-now', { agentId: 'a', messageId: messageIds[0] })).toEqual({
    ok: false,
    error: 'Already handled',
  });
});

test('between two messages the browser is free for other texts, and the user can stop the rest', async () => {
  const { ask, draft, messenger, site, engine, status } = messagingOf();
  // With an hour between messages, the second one cannot go out during the test. It is still in
  // its pause when the other job runs.
  messenger.pauseAfter = () => HOUR;
  const ids = draft(['ann', 'bob']);
  await ask('outreach-approve', { agentId: 'a', messageIds: ids });
  await ask('outreach-send-all', { agentId: 'a' });
  const texts = () =>
    engine.enqueueBrowserJob('other', async () => ({ ok: true, received: [...site.received] }));
  await vi.waitFor(() => expect(site.received).toHaveLength(1));
  expect(await texts()).toEqual({ ok: true, received: ['ann: Hello ann.'] });
  // The browser is free, but the engine is not idle, because a message is still waiting for its
  // turn.
  expect(engine.isIdle()).toBe(false);

  // Stopping drops just the message that had not gone out. It keeps its approval, so the user can
  // send it later without reading it again.
  expect(await ask('outreach-send-cancel', undefined)).toEqual({ ok: true, dropped: 1 });
  expect(ids.map(status)).toEqual(['sent', 'approved']);
});

test('a message that a program sends does not interrupt a user who is busy in the window', async () => {
  const { ask, draft, progress, host } = messagingOf();
  const [mila, otto] = draft(['mila', 'otto']);
  await ask('outreach-send-now', { agentId: 'a', messageId: mila });
  // The third argument says where the request came from. A request from the user passes the time
  // of asking to the window, while one from a program passes none, and that is how the two calls
  // below differ.
  await ask('outreach-send-now', { agentId: 'a', messageId: otto }, 'mcp-api');
  expect(await progress()).toEqual(['mila sent', 'otto sent']);
  expect(vi.mocked(host.showAgentBrowser).mock.calls.map(([, , how]) => how?.askedAt)).toEqual([
    expect.any(Number),
    undefined,
  ]);
});

test('changes that the user makes meanwhile apply when the turn of a message comes', async () => {
  const { ask, draft, site, progress, outreach, store } = messagingOf([writer(), writer('b')]);
  const people = ['mila', 'otto', 'pia', 'rik', 'sam', 'tom'];
  const messageIds = draft(people);
  const [, otto, pia, rik, sam] = messageIds;
  await ask('outreach-approve', { agentId: 'a', messageIds });
  // The hook removes itself first, so these changes happen once, while `mila` is being typed and
  // the other five are already queued. Each of the five must therefore be checked again when its
  // turn comes, not just when it was queued.
  site.beforeSending = () => {
    site.beforeSending = () => undefined;
    // Writing to the store directly keeps the approval, so `otto` gets the new text. The same
    // change through the request, as for `rik` below, takes the approval back and the message is
    // held.
    outreach.updateDraft(otto, 'Dear Otto.');
    // The list says 'Pia' and the message is for 'pia': upper and lower case must not matter here.
    store.saveDefaults({ ...store.loadDefaults(), xSuppression: [{ handle: 'Pia' }] } as never);
    void ask('outreach-update-draft', { agentId: 'a', messageId: rik, draft: 'Dear Rik.' });
    const [other] = draft(['sam'], { agentId: 'b' });
    outreach.setStatus(other, 'sent');
    void ask('outreach-skip', { agentId: 'a', messageId: messageIds[5] });
  };
  await ask('outreach-send-all', { agentId: 'a' });
  expect(await progress()).toEqual([
    'mila sent',
    'otto sent',
    'pia On your X do-not-contact list',
    'rik Draft changed after approval. Review and approve it again.',
    'sam Another of your agents has already written to @sam.',
    'tom Draft changed after approval. Review and approve it again.',
  ]);
  expect(site.received).toEqual(['mila: Hello mila.', 'otto: Dear Otto.']);
  // What stays behind depends on the reason. A blocked person leaves the approval in place and
  // stores why, a changed text goes back to review, and a skipped message stays skipped without an
  // error, although its outcome was reported as a failure.
  expect([pia, rik, sam, messageIds[5]].map((id) => outreach.getMessage(id))).toMatchObject([
    { status: 'approved', last_error: 'On your X do-not-contact list' },
    {
      status: 'pending_review',
      last_error: 'Draft changed after approval. Review and approve it again.',
    },
    { status: 'approved', last_error: 'Another of your agents has already written to @sam.' },
    { status: 'skipped', last_error: null },
  ]);
  // A new approval also clears the old reason, otherwise the message would still look as if it had
  // failed.
  await ask('outreach-approve', { agentId: 'a', messageId: rik });
  expect(outreach.getMessage(rik)).toMatchObject({ status: 'approved', last_error: null });
});

test('a person who is added to the do-not-contact list while the message is being typed gets nothing', async () => {
  const { ask, draft, site, progress, store, status } = messagingOf();
  const [messageId] = draft(['mila']);
  // The person is added after the sending has begun, so the list has to be consulted once more
  // right before the text goes out. A check at the start of the turn would be too early.
  site.beforeSending = () =>
    store.saveDefaults({ ...store.loadDefaults(), xSuppression: [{ handle: 'mila' }] } as never);
  await ask('outreach-send-now', { agentId: 'a', messageId });
  expect(await progress()).toEqual(['mila On your X do-not-contact list']);
  expect(site.received).toEqual([]);
  // Sending a single message needs no approval first. After the failure it returns to the state it
  // had before, which is a draft and not an approved message.
  expect(status(messageId)).toBe('pending_review');
});

test('if the page is lost after a message was sent, it is not sent again', async () => {
  const { ask, draft, site, progress, outreach } = messagingOf();
  const [messageId] = draft(['mila']);
  // The text is already in `site.received` when this throws. An unknown error at this point must
  // count as sent, because a second try could write to the person twice; the doubt is kept in
  // `last_error`.
  site.afterSending = () => {
    throw new Error('Target closed');
  };
  await ask('outreach-send-now', { agentId: 'a', messageId });
  expect(await progress()).toEqual(['mila sent']);
  expect(outreach.getMessage(messageId)).toMatchObject({
    status: 'sent',
    last_error: 'Sent, but we could not confirm it. Check the conversation before sending again.',
  });
  expect(await ask('outreach-send-now', { agentId: 'a', messageId })).toMatchObject({ ok: false });
});

test('a message that the site refuses becomes an unchanged draft again', async () => {
  const { ask, draft, site, progress, outreach, lines } = messagingOf();
  const [messageId, next] = draft(['mila', 'otto']);
  await ask('outreach-approve', { agentId: 'a', messageIds: [messageId, next] });
  const before = outreach.getMessage(messageId);
  // Unlike an unknown error after sending, `isRefused` states that the site did not take the text.
  // Removing it from `site.received` makes the simulated site agree with that.
  site.afterSending = () => {
    site.received.pop();
    // At night, this happens automatically.
    outreach.archiveResolved();
    throw new SendError('X rests. Draft kept.', 'rate-limited', { isRefused: true });
  };
  await ask('outreach-send-all', { agentId: 'a' });
  expect(await progress()).toEqual(['mila X rests. Draft kept.']);
  // The whole row is compared with the one from before sending. It must come back with its
  // approval and all other fields, even though resolved messages were archived in the meantime,
  // and differ just by the reason.
  expect(outreach.getMessage(messageId)).toEqual({ ...before, last_error: 'X rests. Draft kept.' });
  expect(lines()).toContainEqual(expect.stringMatching(/X rests\. Draft kept — send it manually/));
  // A rate limit concerns the account and not the person, so the next message is not tried. It
  // keeps its approval and gets the same reason, without an outcome of its own.
  expect(outreach.getMessage(next)).toMatchObject({ status: 'approved', last_error: 'X rests. Draft kept.' });
});

test('a message to a person whose account is gone leaves the queue', async () => {
  const { ask, draft, site, progress, status, outreach } = messagingOf();
  const messageIds = draft(['mila', 'otto']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  site.beforeSending = () => {
    site.beforeSending = () => undefined;
    // This error concerns one person, so the queue goes on with `otto`. The message to `mila` is
    // skipped rather than kept, since no later try could reach her, and nothing is left for the
    // user to decide.
    throw new SendError('@mila is gone from X.', PERSON_GONE);
  };
  await ask('outreach-send-all', { agentId: 'a' });
  expect(await progress()).toEqual(['mila @mila is gone from X.', 'otto sent']);
  expect(messageIds.map(status)).toEqual(['skipped', 'sent']);
  expect(outreach.waitingForUser('a')).toBe(0);
});

test('after the daily limit is reached, other agents continue', async () => {
  const { ask, draft, progress, outreach, lines, sent } = messagingOf([
    writer('a', { dailyProspectGoal: 1 }),
    writer('b'),
  ]);
  const [done, ...ids] = draft(['ann', 'mila', 'otto', 'pia']);
  // One message counts as sent today, which uses up the goal of 1 before the queue starts. The
  // first message then reports the limit for all three, and agent `b` still has room under its own
  // limit.
  outreach.setStatus(done, 'sent');
  const [other] = draft(['rik'], { agentId: 'b' });
  await ask('outreach-approve', { agentId: 'a', messageIds: ids });
  await ask('outreach-send-all', { agentId: 'a' });
  await ask('outreach-send-now', { agentId: 'b', messageId: other });
  expect(await progress()).toEqual([
    'mila Daily DM limit (1) reached. That is your own setting; you can raise it up to 25. 3 drafts kept for tomorrow.',
    'rik sent',
  ]);
  // The page must no longer show them as waiting.
  for (const messageId of ids) {
    expect(sent('outreach-send-progress')).toContainEqual(
      expect.objectContaining({ messageId, phase: 'failed' }),
    );
    // The reason is also stored with the message, for pages that open later.
    expect(outreach.getMessage(messageId)?.last_error).toMatch(/^Daily DM limit \(1\) reached\./);
  }
  expect(lines().join()).toContain("Keeping this agent's remaining drafts for tomorrow.");
});

test('a page that opens while messages are being sent is told about them', async () => {
  const { ask, draft, site, progress, sent, tellSends } = messagingOf();
  const messageIds = draft(['mila', 'otto']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  let told: unknown[] = [];
  // Gives the ids of the messages that the queue marks as queued; `flatMap` drops the others by
  // turning them into empty arrays.
  const queued = async () =>
    (await ask('get-outreach-queue', {})).messages?.flatMap(({ id, isQueued }) => (isQueued ? id : []));
  site.beforeSending = async () => {
    // The hook runs for both messages, but the second run must not overwrite what was recorded
    // during the first, when one message was being sent and one was waiting.
    if (told.length > 0) return;
    // The message that is being typed still counts as queued. The ids are sorted because the order
    // of the queue does not matter here.
    expect((await queued())?.sort()).toEqual(messageIds);
    const before = sent('outreach-send-progress').length;
    tellSends();
    // Taking the events from `before` onwards leaves just those that `tellSends` repeated for the
    // new page.
    told = sent('outreach-send-progress').slice(before);
  };
  await ask('outreach-send-all', { agentId: 'a' });
  expect(await progress()).toEqual(['mila sent', 'otto sent']);
  expect(await queued()).toEqual([]);
  expect(told).toMatchObject([
    { messageId: messageIds[1], phase: 'queued' },
    { messageId: messageIds[0], phase: 'sending' },
  ]);
});

test('the user stops while a message is being typed, and sends others at once', async () => {
  const { ask, draft, site, progress, outreach } = messagingOf();
  const messageIds = draft(['mila', 'otto', 'pia']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  site.beforeSending = async () => {
    site.beforeSending = () => undefined;
    // The count covers `otto` and `pia`, which were waiting. `mila` is not counted because it is
    // already being typed, but it is stopped as well and nothing reaches the site.
    expect(await ask('outreach-send-cancel', undefined)).toEqual({ ok: true, dropped: 2 });
    const [messageId] = messageIds;
    const busy = { ok: false, error: 'This draft is being sent right now.' };
    // While a text is being typed its outcome is open, so neither skipping nor marking it may
    // settle it from outside.
    expect(await ask('outreach-skip', { agentId: 'a', messageId })).toEqual(busy);
    expect(await ask('outreach-mark-sent', { agentId: 'a', messageId })).toEqual(busy);
    // This request comes after the stop and is therefore a new wish: `pia` is sent although the
    // stop had just dropped it.
    expect(await ask('outreach-send-now', { agentId: 'a', messageId: messageIds[2] })).toEqual({ ok: true });
  };
  await ask('outreach-send-all', { agentId: 'a' });
  expect(await progress()).toEqual(['mila failed', 'pia sent']);
  // Stopping is the user's own choice and no failure of the message, so no error is stored and the
  // approval stays.
  expect(outreach.getMessage(messageIds[0])).toMatchObject({ status: 'approved', last_error: null });
  expect(site.received).toEqual(['pia: Hello pia.']);

  // If the user cancels and then sends again, the message that is just being sent is sent too.
  const [messageId] = messageIds;
  // Above, a stop without a new request ended `mila` as failed. Here the new request for the same
  // message follows while it is still being typed, and it has to win over the stop.
  site.beforeSending = async () => {
    await ask('outreach-send-cancel', undefined);
    await ask('outreach-send-now', { agentId: 'a', messageId });
  };
  await ask('outreach-send-now', { agentId: 'a', messageId });
  await vi.waitFor(async () => expect(await progress()).toContain('mila sent'));
});

test('a message that the user is editing waits while others are sent, and is then sent with the new text', async () => {
  const { ask, draft, site, progress, engine, outreach, sent } = messagingOf();
  const messageIds = draft(['mila', 'otto']);
  const [messageId] = messageIds;
  // Tells the engine that a text was opened or closed in the app. Texts are known by a string, so
  // the numeric message id is converted.
  const setOpen = (isOpen: boolean) =>
    engine.handlers['set-text-open']?.({ agentId: 'a', textId: String(messageId), isOpen }, { via: 'app' });
  await ask('outreach-approve', { agentId: 'a', messageIds });
  // The user opens the text when it is already being typed.
  site.beforeSending = () => {
    site.beforeSending = () => undefined;
    setOpen(true);
  };
  await ask('outreach-send-all', { agentId: 'a' });
  await vi.waitFor(() => expect(site.received).toEqual(['otto: Hello otto.']));
  // Once the queue is idle, `mila` is announced as queued again. Without this last event the page
  // would show nothing for a message that is still going to be sent.
  await vi.waitFor(() =>
    expect(sent('outreach-send-progress').slice(-2)).toMatchObject([
      { phase: 'idle' },
      { phase: 'queued', messageId },
    ]),
  );
  // The change takes the approval back, so the text is approved again before it is closed. Closing
  // it is what lets the waiting message go on.
  await ask('outreach-update-draft', { agentId: 'a', messageId, draft: 'Dear Mila.' });
  await ask('outreach-approve', { agentId: 'a', messageId });
  setOpen(false);
  await vi.waitFor(() => expect(outreach.getMessage(messageId)?.status).toBe('sent'));
  expect(site.received).toEqual(['otto: Hello otto.', 'mila: Dear Mila.']);

  // Stopping the sending also stops a message that waits because it is open.
  const [pia] = draft(['pia']);
  engine.handlers['set-text-open']?.({ agentId: 'a', textId: String(pia), isOpen: true }, { via: 'app' });
  await progress();
  await ask('outreach-send-now', { agentId: 'a', messageId: pia });
  await vi.waitFor(() =>
    expect(sent('outreach-send-progress').slice(-2)).toMatchObject([{ phase: 'idle' }, { messageId: pia }]),
  );
  expect(await ask('outreach-send-cancel', undefined)).toEqual({ ok: true, dropped: 1 });
  // Closing the texts would normally release a waiting message. The outcomes stay at two, so the
  // stop really removed the request for `pia`.
  engine.openTexts.closeAll();
  expect(await progress()).toEqual(['otto sent', 'mila sent']);
});

/**
 * The tests compare these reasons word for word. This one is used both as the stored reason of a
 * kept message and as the direct answer to a single send.
 */
const PAUSED = 'Automatic runs are paused for this session. Resume them to send this.';
const AGENT_PAUSED = 'This agent is paused. Start it again, or send its messages one by one.';

// Each case has the words for the title, the expected reason, and a function that brings about the
// stop. Called with `isOver` set, the same function ends it again.
test.each<[string, string, (its: ReturnType<typeof messagingOf>, isOver?: boolean) => unknown]>([
  [
    'signs out',
    'You are signed out of Tarvo AI. Nothing is sent until you sign in again.',
    ({ pause }, isOver) => (pause.isSignedOut = !isOver),
  ],
  ['pauses everything', PAUSED, ({ pause }, isOver) => (pause.isPaused = !isOver)],
  [
    'pauses the agent',
    AGENT_PAUSED,
    ({ engine }, isOver) => (isOver ? engine.startAgentScheduler('a') : engine.stopAgentScheduler('a')),
  ],
])('if the user %s, all messages that were not sent yet are kept', async (_what, why, stop) => {
  const its = messagingOf([writer('a', { schedulerOn: true, scheduleFreqHrs: 24 })]);
  const { ask, draft, site, progress, outreach } = its;
  const messageIds = draft(['mila', 'otto', 'pia']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  // Nothing has been received when `mila` is about to go out, so she passes. Before `otto` the
  // list holds one text, and the stop happens in the middle of his turn.
  site.beforeSending = () => site.received.length > 0 && stop(its);
  await ask('outreach-send-all', { agentId: 'a' });
  // The stop is reported once, at the message it hit. The 2 drafts are `otto` himself and `pia`,
  // who was still waiting.
  expect(await progress()).toEqual(['mila sent', `otto ${why} 2 drafts kept.`]);
  expect(site.received).toEqual(['mila: Hello mila.']);
  for (const id of messageIds.slice(1)) {
    expect(outreach.getMessage(id)).toMatchObject({ status: 'approved', last_error: why });
  }
  // Without this reset the hook would stop the sending again, because one text has already been
  // received.
  site.beforeSending = () => undefined;
  stop(its, true);
  // Both messages can be queued anew, which shows that the stop had ended their old requests and
  // not just put them on hold.
  expect(await ask('outreach-send-all', { agentId: 'a' })).toEqual({ ok: true, queued: 2 });
  await vi.waitFor(async () => expect(await progress()).toContain('pia sent'));
  expect(site.received).toHaveLength(3);
});

test('a single message of a paused agent is sent when the user asks for it, but not earlier requests', async () => {
  const { ask, draft, site, progress, engine } = messagingOf([writer('a', { schedulerOn: true })]);
  const [mila, otto] = draft(['mila', 'otto']);
  engine.stopAgentScheduler('a');
  // The time of the request is compared with the time of the pause. Two milliseconds make sure
  // that the request is clearly the later one.
  await new Promise((next) => setTimeout(next, 2));
  await ask('outreach-send-now', { agentId: 'a', messageId: mila });
  expect(await progress()).toEqual(['mila sent']);
  engine.startAgentScheduler('a');
  // Now the order is reversed: the request for `otto` is made first and the pause follows at least
  // two milliseconds later, so the request no longer counts as a wish made in spite of the pause.
  site.beforeSending = async () => {
    await new Promise((next) => setTimeout(next, 2));
    engine.stopAgentScheduler('a');
  };
  await ask('outreach-send-now', { agentId: 'a', messageId: otto });
  await vi.waitFor(async () => expect(await progress()).toContain(`otto ${AGENT_PAUSED} 1 draft kept.`));
  expect(site.received).toEqual(['mila: Hello mila.']);
});

test('all agents of an account share its daily limit, including messages that the user sends by hand', async () => {
  const { ask, draft, progress, site } = messagingOf([
    writer('a', { twitterHandle: '@Ada' }),
    writer('b', { dailyProspectGoal: 3 }),
    writer('c', { dailyProspectGoal: 3, twitterHandle: 'otto' }),
  ]);
  const [first, second, ...messageIds] = draft(['mila', 'nora', 'otto', 'pia']);
  for (const messageId of [first, second]) await ask('outreach-mark-sent', { agentId: 'a', messageId });
  await ask('outreach-approve', { agentId: 'a', messageIds });
  await ask('outreach-send-all', { agentId: 'a' });
  await ask('outreach-send-now', { agentId: 'b', messageId: draft(['rik'], { agentId: 'b' })[0] });
  await ask('outreach-send-now', { agentId: 'c', messageId: draft(['sam'], { agentId: 'c' })[0] });
  // The agents take turns, so `rik` comes up after one message of agent `a`. By then two sent by
  // hand and `otto` make 3, which is the limit of agent `b`. Agent `a` has a higher limit and can
  // still send `pia`.
  expect(await progress()).toEqual([
    'otto sent',
    'rik Daily DM limit (3) reached. That is your own setting; you can raise it up to 25. 1 draft kept for tomorrow.',
    'sam sent',
    'pia sent',
  ]);
  expect(site.received).toHaveLength(3);
  // The account has now sent 4: two by hand, `otto` and `pia`. That is one above the limit of
  // agent `b`, and the rest is given as 0 and not as -1.
  expect(await ask('outreach-stats', { agentId: 'b' })).toMatchObject({ sentToday: 4, remainingSends: 0 });
});

test('after two unconfirmed messages only those are sent that the user asks for', async () => {
  const { ask, draft, progress, site } = messagingOf();
  const messageIds = draft(['mila', 'otto', 'pia', 'rik']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  // Each text is delivered but cannot be confirmed. Two in a row count as sent, and then the queue
  // stops before `pia`, keeping her and `rik`.
  site.afterSending = () => {
    throw new Error('Target closed');
  };
  await ask('outreach-send-all', { agentId: 'a' });
  expect(await progress()).toEqual([
    'mila sent',
    'otto sent',
    expect.stringMatching(/^pia The last two texts of this account .* 2 drafts kept\.$/),
  ]);
  site.afterSending = () => undefined;
  // Asking for one message is allowed despite the stop. As this one is confirmed, the last two
  // texts are no longer both in doubt, and sending all works again for `pia`, the one that is
  // left.
  await ask('outreach-send-now', { agentId: 'a', messageId: messageIds[3] });
  await vi.waitFor(async () => expect(await progress()).toContain('rik sent'));
  expect(await ask('outreach-send-all', { agentId: 'a' })).toEqual({ ok: true, queued: 1 });
  await vi.waitFor(async () => expect(await progress()).toContain('pia sent'));
});

test('while runs are paused no message waits forever', async () => {
  const { ask, draft, progress, pause } = messagingOf();
  const [messageId] = draft(['mila']);
  pause.isPaused = true;
  // A single send is refused in the answer itself. Sending all is accepted below, but its message
  // must then end with a reason instead of staying queued until someone resumes the runs.
  expect(await ask('outreach-send-now', { agentId: 'a', messageId })).toEqual({ ok: false, error: PAUSED });
  await ask('outreach-approve', { agentId: 'a', messageIds: [messageId] });
  await ask('outreach-send-all', { agentId: 'a' });
  expect(await progress()).toEqual(['mila Runs are paused. Resume them, then send again.']);
  pause.isPaused = false;
  await ask('outreach-send-now', { agentId: 'a', messageId });
  await vi.waitFor(async () => expect(await progress()).toContain('mila sent'));
});

test('without a login nothing is sent, and the user is told once', async () => {
  const { ask, draft, site, progress, lines, browser } = messagingOf();
  const messageIds = draft(['mila', 'otto', 'pia']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  site.isLoggedIn = false;
  await ask('outreach-send-all', { agentId: 'a' });
  // The missing login is reported for the first message alone. The other two are kept with it and
  // mentioned in one line of the log, so the user does not read the same reason three times.
  expect(await progress()).toEqual(['mila Not logged in to X. Log in inside Tarvo AI, then send again.']);
  expect(lines()).toContain('2 more drafts kept as well.');
  expect(site.received).toEqual([]);
  const asksForLogin = ['twitter', false, { source: 'agent-work' }];
  await vi.waitFor(() => expect(browser.persistPlatformLoginStatus).toHaveBeenCalledWith(...asksForLogin));
});

test('an agent whose account is not logged in does not block others', async () => {
  const { ask, draft, progress, messenger } = messagingOf([writer(), writer('b')]);
  // The original function is kept so that agent `b` can still send through it, while agent `a`
  // fails with an error about its account.
  const { send } = messenger;
  messenger.send = async (work, message, outgoing) => {
    if (message.agent_id === 'a') throw new SendError('X is logged in as "otto".', 'other-account');
    return send(work, message, outgoing);
  };
  const messageIds = draft(['mila', 'otto']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  await ask('outreach-send-all', { agentId: 'a' });
  await ask('outreach-send-now', { agentId: 'b', messageId: draft(['pia'], { agentId: 'b' })[0] });
  // There is no outcome for `otto`: the wrong account would stop him too, so he is not tried. The
  // turn passes to agent `b`.
  expect(await progress()).toEqual(['mila X is logged in as "otto".', 'pia sent']);
});

test('no message is sent by an agent that was deleted while it was typing', async () => {
  const { ask, draft, site, progress, store } = messagingOf([writer(), writer('b')]);
  const [messageId] = draft(['mila']);
  // Saving a list without agent `a` deletes it after its message has started. The agent must
  // therefore be looked up again just before the text goes out.
  site.beforeSending = () => store.saveAgents([writer('b')]);
  await ask('outreach-send-now', { agentId: 'a', messageId });
  expect(await progress()).toEqual(['mila The agent that wrote this is gone.']);
  expect(site.received).toEqual([]);
});

test('a page that hangs is given up, and sends nothing if it continues later', async () => {
  const { ask, draft, site, sent, browser, status } = messagingOf();
  // The real timer is kept before it is replaced. The replacement needs it, and so does the short
  // wait at the end of the test.
  const later = globalThis.setTimeout;
  const patience = 5 * 60_000;
  // Just the timer of exactly five minutes, 300000 ms, is cut to 20 ms. All others keep their
  // time, so the test sees the page being given up without changing anything else.
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((run: () => void, ms?: number) =>
    later(run, ms === patience ? 20 : ms)) as typeof setTimeout);
  const [mila, otto] = draft(['mila', 'otto']);
  // The page hangs until `resolve` is called, which lets the test decide when the abandoned
  // attempt wakes up.
  const { promise, resolve } = Promise.withResolvers<void>();
  site.beforeSending = () => {
    site.beforeSending = () => undefined;
    return promise;
  };
  for (const messageId of [mila, otto]) await ask('outreach-send-now', { agentId: 'a', messageId });
  // The message that hangs is tried again later.
  const last = () => sent('outreach-send-progress').slice(-2);
  await vi.waitFor(() => expect(last()).toMatchObject([{ phase: 'idle' }, { messageId: mila }]));
  expect(browser.recycleView).toHaveBeenCalledOnce();
  // The old attempt continues here, long after `otto` was sent. It must notice that it was given
  // up, otherwise `mila` would get a text from an attempt that nobody is following any more.
  resolve();
  await new Promise((next) => later(next, 20));
  expect(site.received).toEqual(['otto: Hello otto.']);
  expect(status(mila)).toBe('pending_review');
});

test('a page that did not load is tried again automatically, but not forever', async () => {
  const { ask, draft, site, sent, outreach, goOn } = messagingOf();
  const messageIds = draft(['mila', 'otto']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  // The error comes before the text goes out, so trying again cannot write to the person twice. It
  // happens once, and `otto` is sent while `mila` waits for her next try.
  site.beforeSending = () => {
    site.beforeSending = () => undefined;
    throw new Error('net::ERR_CONNECTION_RESET at https://x.com');
  };
  const last = () => sent('outreach-send-progress').at(-1);
  await ask('outreach-send-all', { agentId: 'a' });
  // For the user it is still waiting, and can be stopped.
  await vi.waitFor(() => expect(last()).toMatchObject({ phase: 'queued', messageId: messageIds[0] }));
  await vi.waitFor(() => expect(site.received).toEqual(['otto: Hello otto.']));
  // It is too early for another try, so this call leaves the stored request in place.
  goOn();
  expect(outreach.sendRequests()).toHaveLength(1);
  // From here on the clock stands still except where the test moves it. Six minutes are enough for
  // the first retry to be due.
  let now = Date.now();
  vi.spyOn(Date, 'now').mockImplementation(() => now);
  now += 6 * 60_000;
  goOn();
  await vi.waitFor(() => expect(last()).toMatchObject({ phase: 'idle' }));
  expect(site.received).toEqual(['otto: Hello otto.', 'mila: Hello mila.']);

  const [pia] = draft(['pia']);
  site.beforeSending = () => {
    throw new Error('Navigation timeout of 30000 ms exceeded');
  };
  await ask('outreach-send-now', { agentId: 'a', messageId: pia });
  // The first try has already failed, and each round adds one more. After 1 + 4 = 5 failures the
  // message is given up.
  for (let tries = 0; tries < 4; tries++) {
    await vi.waitFor(() => expect(last()).toMatchObject({ phase: 'queued', messageId: pia }));
    // The clock moves exactly to `notBefore`, so a request has to be due at that moment and not
    // just after it.
    now = outreach.sendRequests()[0].notBefore;
    goOn();
    // Waits until the retry has failed and a later time is stored. In the last round no request
    // remains, and `every` is true for an empty list.
    await vi.waitFor(() => expect(outreach.sendRequests().every((one) => one.notBefore > now)).toBe(true));
  }
  await vi.waitFor(() => expect(last()).toMatchObject({ phase: 'idle' }));
  expect(outreach.getMessage(pia)).toMatchObject({
    status: 'pending_review',
    last_error: 'The page did not load in time.',
  });
});

test('without a network, messages wait as long as it takes', async () => {
  const { ask, draft, site, sent, outreach, goOn, host } = messagingOf();
  const [mila] = draft(['mila']);
  let now = Date.now();
  vi.spyOn(Date, 'now').mockImplementation(() => now);
  vi.mocked(host.hasNetwork).mockResolvedValue(false);
  site.isLoggedIn = false; // a page that does not load looks like that
  await ask('outreach-send-now', { agentId: 'a', messageId: mila });
  // Six rounds are more than the number of failures after which a page that does not load is given
  // up. Without a network the tries are not counted that way, and each failure sets the next try
  // five minutes ahead.
  for (let tries = 0; tries < 6; tries++) {
    await vi.waitFor(() => expect(outreach.sendRequests()).toMatchObject([{ notBefore: now + 5 * 60_000 }]));
    expect(outreach.getMessage(mila)?.last_error).toBe('There is no internet connection.');
    await vi.waitFor(() => expect(sent('outreach-send-progress').at(-1)).toMatchObject({ phase: 'queued' }));
    now += 5 * 60_000;
    // In the last round the page works again, while `hasNetwork` still says no. The message goes
    // out all the same, so that answer explains a failure but does not prevent a try.
    site.isLoggedIn = tries === 5;
    goOn();
  }
  await vi.waitFor(() => expect(site.received).toEqual(['mila: Hello mila.']));
});

test('after a restart the remaining messages are sent, once runs are allowed', async () => {
  const { draft, site, progress, outreach, pause, goOn, sent, tellSends } = messagingOf();
  const [mila, otto, pia] = draft(['mila', 'otto', 'pia']);
  outreach.setReviewed([mila, otto], 'approved');
  for (const messageId of [mila, otto, pia]) {
    // The requests are stored directly, as a restart would find them. `pia` was never approved, so
    // her request has to say that no approval is needed, as when the user sends a single message.
    outreach.requestSend({ agentId: 'a', messageId, requireApproval: messageId !== pia });
  }
  outreach.setStatus(otto, 'skipped');
  pause.isPaused = true;
  // During the pause nothing is sent, but the requests must survive it. `otto` was skipped after
  // his request, so the page is told about the other two alone.
  goOn();
  tellSends();
  expect(sent('outreach-send-progress')).toMatchObject([{ messageId: mila }, { messageId: pia }]);
  pause.isPaused = false;
  goOn();
  expect(await progress()).toEqual(['mila sent', 'pia sent']);
  expect(site.received).toEqual(['mila: Hello mila.', 'pia: Hello pia.']);
  // A further call finds nothing to do: finished requests are gone, and so is the one for the
  // skipped message.
  goOn();
  expect(outreach.sendRequests()).toEqual([]);
});

// The first gap is 14.5 hours and the second more than 20 days. An approval that old no longer
// counts, because the text may not fit any more.
test.each([
  ['after a night, messages go on by themselves', '2026-08-04T08:30:00', ['mila', 'otto']],
  ['after three weeks, they are reviewed again first', '2026-08-24T08:30:00', []],
])('when the computer was off: %s', async (_, morning, expected) => {
  const { draft, site, ask, progress, outreach, goOn, status } = messagingOf();
  at('2026-08-03T18:00:00');
  const ids = draft(['mila', 'otto']);
  outreach.setReviewed(ids, 'approved');
  for (const messageId of ids) outreach.requestSend({ agentId: 'a', messageId, requireApproval: true });
  at(morning);
  goOn();
  if (expected.length > 0) await progress();
  expect(site.received).toEqual(expected.map((name) => `${name}: Hello ${name}.`));
  if (expected.length > 0) return;
  // The old messages lose their approval and say when they were sent off. A fresh request from the
  // user is enough to send one of them after that.
  expect(ids.map(status)).toEqual(['pending_review', 'pending_review']);
  expect(outreach.getMessage(ids[0])?.last_error).toMatch(/^You sent this on .*2026.*Read it again/);
  await ask('outreach-send-now', { agentId: 'a', messageId: ids[1] });
  expect(await progress()).toEqual(['otto sent']);
});

test('messages whose computer slept for weeks between two of them are reviewed again first', async () => {
  const { draft, site, ask, outreach, status } = messagingOf();
  at('2026-08-03T18:00:00');
  const messageIds = draft(['mila', 'otto']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  // The clock jumps while the queue is running, and `goOn` is not called. The age of a request
  // must therefore be checked before each message and not just when stored requests are resumed.
  site.afterSending = () => at('2026-08-24T08:30:00');
  await ask('outreach-send-all', { agentId: 'a' });
  await vi.waitFor(() => expect(outreach.sendRequests()).toEqual([]));
  expect(site.received).toEqual(['mila: Hello mila.']);
  await vi.waitFor(() => expect(messageIds.map(status)).toEqual(['sent', 'pending_review']));
});

test('messages that the user stops are not sent later, not even after a restart', async () => {
  const { ask, draft, site, outreach } = messagingOf();
  const messageIds = draft(['mila', 'otto', 'pia']);
  await ask('outreach-approve', { agentId: 'a', messageIds });
  site.beforeSending = () => ask('outreach-send-cancel', undefined);
  await ask('outreach-send-all', { agentId: 'a' });
  // The stored requests are what a restart would pick up. The list has to be empty for the message
  // being typed as well as for the two that were waiting.
  await vi.waitFor(() => expect(outreach.sendRequests()).toEqual([]));
  expect(site.received).toEqual([]);
});

/*
 * Puts requests to the outreach handlers through `ask` and checks both the answer and what the
 * request leaves behind in the stored messages. `messagingOf` builds a fresh setup for each test,
 * and `draft` adds messages that start as pending_review and belong to agent `a` unless told
 * otherwise. From there a message moves to approved, sent or skipped, and the tests read the
 * result back through `status`, the queue or the statistics. Where a test needs a state that no
 * request produces directly, it writes to `outreach` itself.
 */
import { expect, test, vi } from 'vitest';
import { messagingOf, writer } from './setup.ts';

test('the agent learns from each approved message, however many there are', async () => {
  const { ask, draft, recordFeedback } = messagingOf([writer()]);
  const messageIds = draft(Array.from({ length: 25 }, (_, place) => `person${place}`));
  await ask('outreach-approve', { agentId: 'a', messageIds });
  // The answer to the approval may come before the feedback is recorded, so this waits for the
  // full count instead of checking once.
  await vi.waitFor(() => expect(recordFeedback).toHaveBeenCalledTimes(25));
});

test('a draft is approved, changed and withdrawn, and a refusal gives its reason', async () => {
  const { ask, draft, status, sent, recordFeedback } = messagingOf([writer(), writer('b')]);
  const [mila, otto] = draft(['mila', 'otto']);
  // This draft belongs to agent `b`, so each later request of agent `a` that names it has to leave
  // it alone.
  const [foreign] = draft(['pia'], { agentId: 'b' });
  const approve = (messageIds: unknown) =>
    ask('outreach-approve', { agentId: 'a', messageIds: messageIds as number[] });

  expect(await approve([])).toEqual({ ok: false, error: 'No message ids given' });
  // Five entries lead to one approval and two skips. The same id as a string counts as a duplicate
  // of `mila`, and 'nobody' is dropped without a reason because it is no number. 999 could be an
  // id but has no message, so it is reported.
  expect(await approve([mila, `${mila}`, 'nobody', 999, foreign])).toEqual({
    ok: true,
    approved: [mila],
    skipped: [
      { id: 999, reason: 'not found' },
      { id: foreign, reason: 'belongs to another agent' },
    ],
  });
  // Approving again succeeds, but the agent must not learn twice from the same text. The two
  // update events match the two approvals that had ids; the empty one announced nothing.
  expect(await approve([mila])).toMatchObject({ ok: true, approved: [mila] });
  await vi.waitFor(() => expect(recordFeedback).toHaveBeenCalledOnce());
  expect(sent('outreach-updated')).toHaveLength(2);

  const change = { agentId: 'a', messageId: mila, draft: 'Dear Mila.' };
  // An approval holds for the text that was read, so a change through this request takes it back.
  expect(await ask('outreach-update-draft', change)).toEqual({ ok: true, status: 'pending_review' });
  expect(await ask('outreach-unapprove', { agentId: 'a', messageId: otto })).toMatchObject({
    error: 'No drafts were unapproved',
    skipped: [{ id: otto, reason: 'is pending_review' }],
  });

  expect(await ask('outreach-mark-sent', { agentId: 'a', messageId: mila })).toEqual({ ok: true });
  // Marking a message twice is harmless: the second answer still succeeds and says that nothing
  // was left to do.
  expect(await ask('outreach-mark-sent', { agentId: 'a', messageId: mila })).toEqual({
    ok: true,
    alreadySent: true,
  });
  expect(await ask('outreach-skip', { agentId: 'a', messageId: mila })).toMatchObject({ ok: false });
  expect(await ask('outreach-skip', { agentId: 'a', messageId: foreign })).toEqual({
    ok: false,
    error: 'Draft does not belong to this agent',
  });
  await ask('outreach-skip', { agentId: 'a', messageId: otto });
  expect([mila, otto, foreign].map(status)).toEqual(['sent', 'skipped', 'pending_review']);
  // Clearing removes the settled messages of the agent, here one sent and one skipped. The queue
  // is then read without an agent id, which shows that the draft of agent `b` survived.
  expect(await ask('outreach-clear', { agentId: 'a' })).toEqual({ ok: true, cleared: 2 });
  expect((await ask('get-outreach-queue', {})).messages).toMatchObject([{ id: foreign }]);
});

test('the queue shows how far the agent has come with people on X', async () => {
  const { ask, draft, outreach, messenger } = messagingOf([writer('a', { followQualifiedProspects: true })]);
  const [messageId] = draft(['mila']);
  outreach.setFollowWait(messageId);
  const queue = async () => (await ask('get-outreach-queue', { agentId: 'a' })).messages?.[0];
  expect(await queue()).toMatchObject({
    followState: 'waiting',
    lastError: null,
    relationship: { account: 'ada', handle: 'mila', state: 'waiting_for_follow_back' },
  });
  // While something is needed from the user, the reason is shown and no next check is promised.
  messenger.needs = () => 'Start the other agent.';
  expect(await queue()).toMatchObject({
    relationship: { reason: 'Start the other agent.', next_check: null },
  });
  messenger.needs = undefined;
  outreach.xRelationships().update('ada', 'mila', { state: 'ready' });
  expect(await queue()).toMatchObject({ followState: 'ready' });
  // A pause outweighs the relationship itself: the state was just set to ready, yet the message
  // waits again.
  await ask('outreach-relationship-pause', { agentId: 'a', messageId, paused: true });
  expect(await queue()).toMatchObject({ followState: 'waiting', relationship: { paused: true } });
});

// The goal is capped at 25 sends on X, so a goal of 40 with one message sent leaves 25 - 1 = 24. A
// goal of 0 falls back to 10, and LinkedIn agents take theirs from a different setting.
test.each([
  [{ dailyProspectGoal: 40 }, { goal: 40, sendCap: 25, remainingSends: 24 }],
  [{ dailyProspectGoal: 0 }, { goal: 10, sendCap: 25 }],
  [{ dailyProspectGoal: 12 }, { goal: 12, sendCap: 12, linkedinSafety: null }],
  [
    { platform: 'linkedin-outreach' as const, dailyOutreachGoal: 8 },
    { goal: 8, candidatePool: { usable: 0 } },
  ],
])('the statistics of an agent with %o are %o', async (settings, standing) => {
  const { ask, draft, outreach } = messagingOf([writer('a', settings)]);
  outreach.setStatus(draft(['mila'])[0], 'sent');
  expect(await ask('outreach-stats', { agentId: 'a' })).toMatchObject({
    ok: true,
    sentToday: 1,
    ...standing,
  });
  // An unknown agent still gets an answer with the default goal. Without a cap there is nothing to
  // subtract from, so `remainingSends` is absent and not null.
  const nobody = await ask('outreach-stats', { agentId: 'gone' });
  expect(nobody).toMatchObject({ goal: 10, sendCap: null, linkedinSafety: null });
  expect(nobody).not.toHaveProperty('remainingSends');
});

test('the statistics of a LinkedIn agent count only its own messages, not those of others on its account', async () => {
  const onLinkedIn = { platform: 'linkedin-outreach', linkedinHandle: 'Ada Lovelace' } as const;
  const { ask, draft, outreach } = messagingOf([writer('a', onLinkedIn), writer('b', onLinkedIn)]);
  const { platform } = onLinkedIn;
  // Both messages are written by agent `a` but recorded under the handle that both agents share.
  // Counting by account would therefore give agent `b` two messages as well.
  for (const id of draft(['mila', 'otto'], { platform })) {
    outreach.setStatus(id, 'sent', { account: onLinkedIn.linkedinHandle });
  }
  const [first, second] = await Promise.all(['a', 'b'].map((agentId) => ask('outreach-stats', { agentId })));
  expect([first, second]).toMatchObject([{ sentToday: 2 }, { sentToday: 0 }]);
});

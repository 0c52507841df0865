/*
 * Lets an agent in manual mode write drafts, which wait in its backlog until executeBacklogItem
 * publishes them. The first test carries one draft through editing, learning and a double click,
 * while a second draft is rejected on the way. The other test kills the program between the
 * arrival of a reply and the answer to the request, and then repeats the request after a new
 * start.
 */
import { expect, test, vi } from 'vitest';
import type { PendingDraft } from '../../src/shared/shared.ts';
import { TIMEOUT } from './application.ts';
import { REPLY, RULE, startOnReddit, threadAbout } from './on-reddit.ts';

const BETTER = 'Ask for money before you build.';

test("the user edits and publishes an agent's draft, and the next draft respects what the agent learned", async () => {
  const { reddit, replies, prompts, ask } = await startOnReddit(undefined, { approvalMode: 'manual' });
  const run = () => ask('runNow', { agentId: 'a', waitUntilComplete: true });
  await run();
  expect(replies()).toEqual([]);
  const [draft]: PendingDraft[] = await ask('getPendingBacklog', 'a');
  const [{ comments }] = reddit.posts;
  expect(draft).toMatchObject({ type: 'reply', content: REPLY, context: { targetCommentAuthor: 'bea' } });

  const edit = { action: 'edited', original: REPLY, final: BETTER, teach: true };
  await ask('updatePendingItem', { agentId: 'a', itemId: draft.id, content: BETTER });
  // Two edits with different originals lead to the same lesson, and exactly one rule is expected
  // from them.
  for (const entry of [edit, { ...edit, original: 'Something else.' }])
    await ask('saveFeedback', { agentId: 'a', entry });
  // The rule may appear only after saveFeedback has answered, so ask repeatedly.
  await vi.waitFor(async () => {
    const { agents } = await ask('getLearnings', { agentId: 'a' });
    expect(agents[0].rules).toMatchObject([{ text: RULE, status: 'active' }]);
  }, TIMEOUT);
  reddit.write(threadAbout('paying'));
  await run();
  expect(prompts().at(-1)).toContain(`- ${RULE}`);

  const [, rejected]: PendingDraft[] = await ask('getPendingBacklog', 'a');
  const { postUrl } = rejected.context;
  const entry = { action: 'deleted', original: REPLY, note: 'not my audience', teach: true, postUrl };
  // The same rejection is sent twice, but the list may grow by only one rule, from one to two.
  for (let times = 0; times < 2; times++) await ask('saveFeedback', { agentId: 'a', entry });
  await ask('markTargetRejected', { agentId: 'a', url: postUrl });
  await ask('deletePendingItem', { agentId: 'a', itemId: rejected.id });
  await vi.waitFor(async () => {
    const { agents } = await ask('getLearnings', { agentId: 'a' });
    expect(agents[0].rules).toMatchObject([{}, { scope: 'targeting', status: 'active' }]);
  }, TIMEOUT);
  reddit.write(threadAbout('loyal'));
  await run();
  // Searched from the end, because the last prompt of a run need not be the one that picks posts.
  expect(prompts().findLast((prompt) => prompt.includes('do not pick posts like that again'))).toContain(
    RULE,
  );
  const waiting: PendingDraft[] = await ask('getPendingBacklog', 'a');
  expect(waiting.map(({ context }) => context.title)).toEqual([
    'How do you find your first customers?',
    'How do you find your first loyal customers?',
  ]);

  // The draft was fetched before its text was updated and still holds the old reply, so put the
  // new text in.
  const item = { ...draft, content: BETTER };
  // Neither request is awaited before the other is sent, so the second arrives while the first is
  // still posting. Promise.all keeps this order in its results.
  const twice = [
    ask('executeBacklogItem', { agentId: 'a', item }),
    ask('executeBacklogItem', { agentId: 'a', item }),
  ];
  expect(await Promise.all(twice)).toEqual([
    { ok: true },
    { ok: false, error: 'This item is already posting.' },
  ]);
  const bea = comments.find(({ author }) => author === 'bea');
  expect(replies()).toMatchObject([{ text: BETTER, parent: bea?.id }]);
  expect(await ask('getPendingBacklog', 'a')).toMatchObject([{ id: waiting[1].id }]);
  expect(await ask('getAgents')).toMatchObject([{ state: { redditReplyCount: 1 } }]);
});

test('if the application is killed right after sending, the reply exists once and is recorded', async () => {
  const settings = { approvalMode: 'manual' } as const;
  const { reddit, replies, ask, kill, start } = await startOnReddit(undefined, settings);
  await ask('runNow', { agentId: 'a', waitUntilComplete: true });
  const [item] = await ask('getPendingBacklog', 'a');
  // The page does not learn that its reply has arrived, which leaves time to kill the application.
  reddit.trouble.loses = 'answer';
  let answered: unknown;
  const note = (answer: unknown) => {
    answered = answer;
  };
  ask('executeBacklogItem', { agentId: 'a', item }).then(note, () => {}); // fails when the program ends
  // Looks every 5 ms instead of every 50, to kill the program as soon as the reply is there. An
  // answer also ends the wait, and the next line then fails, since the kill would come too late to
  // test anything.
  await vi.waitUntil(() => answered ?? replies().length > 0, { ...TIMEOUT, interval: 5 });
  expect(answered).toBeUndefined();
  await kill();
  reddit.trouble = {};

  const again = await start();
  // The item is still the one from before the kill. The program has to notice that its reply
  // exists, report success and count it once, instead of sending it again.
  const answer = await again.ask('executeBacklogItem', { agentId: 'a', item });
  expect(answer).toEqual(expect.objectContaining({ ok: true, alreadyPosted: true }));
  expect(replies()).toHaveLength(1);
  expect(await again.ask('getPendingBacklog', 'a')).toEqual([]);
  expect(await again.ask('getAgents')).toMatchObject([{ state: { redditReplyCount: 1 } }]);
});

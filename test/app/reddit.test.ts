/*
 * Tests the agent that replies on Reddit: it answers a comment once, reports this wherever the
 * application shows it, rests after a rate limit, and drops a reply if its agent is changed during
 * the typing. The runs are requested through `ask`, and the posts of the double show what was
 * published.
 */
import { expect, test } from 'vitest';
import { stateOf } from './application.ts';
import { REPLY, startOnReddit, threadAbout } from './on-reddit.ts';

test('an agent answers once on Reddit, which every page shows, and rests after a rate limit', async () => {
  const { reddit, ask, userDataDir } = await startOnReddit();
  const run = () => ask('runNow', { agentId: 'a', waitUntilComplete: true });
  const replies = () =>
    reddit.posts.flatMap(({ comments }) => comments.filter(({ author }) => author === 'ada'));
  expect(await run()).toEqual({ ok: true });
  const [{ comments }] = reddit.posts;
  const bea = comments.find(({ author }) => author === 'bea');
  // The parent is bea's comment and not the post, so the reply must hang at the right place in the
  // thread.
  expect(replies()).toMatchObject([{ text: REPLY, parent: bea?.id }]);
  const log = [{ reply: REPLY, model: 'qwen3:14b' }];
  expect(await ask('getAgents')).toMatchObject([{ state: { redditReplyCount: 1 } }]);
  expect(stateOf(userDataDir, { id: 'a', platform: 'reddit-reply' })).toMatchObject({ log });
  expect(await ask('getAnalyticsActions', {})).toMatchObject([
    { agentId: 'a', recipient: 'u/bea', content: REPLY },
  ]);

  // Nothing has been added since the first run, so a second reply would mean that the agent had
  // forgotten its own.
  await run();
  expect(replies()).toHaveLength(1);

  // The new thread gives the agent something to answer. Without it, the run would publish nothing
  // even if the limit were ignored.
  reddit.write(threadAbout('paying'));
  reddit.trouble.writesTooMuch = true;
  await run();
  const [{ rateLimitedUntil }] = await ask('getAgents');
  expect(rateLimitedUntil).toBeGreaterThan(Date.now());
  expect(replies()).toHaveLength(1);
});

/** Long enough that typing it can be seen on a busy machine. */
const LONG_REPLY = [
  'Ask for money before you build anything, even if it is a small sum, and listen to what people say when they hear the price, for that is when they begin to tell you what they really need it for and who else would have to agree.',
  'Mine came from a list of forty shops near my flat, which I called one after the other on two rainy afternoons with a page of notes beside the phone, and the eleventh of them wanted to see the thing before it had so much as a name.',
  'The others said no, but most of them told me which notebook or spreadsheet they use for it now, and what bothers them about that, so in the end the refusals were worth more to me than the first few people who said yes to be kind.',
].join(' ');

// Each case takes away the agent's permission to publish in another way, after the text is written
// but before it is sent.
test.each<[string, (app: Awaited<ReturnType<typeof startOnReddit>>) => Promise<unknown>]>([
  ['is deleted', ({ ask }) => ask('deleteAgent', 'a')],
  ['is paused', ({ ask }) => ask('stopScheduler', 'a')],
  [
    'is switched to review',
    ({ ask }) => ask('applyAgentPatch', { agentId: 'a', patch: { approvalMode: 'manual' } }),
  ],
])('an agent that %s while it is typing its reply publishes nothing on Reddit', async (_what, change) => {
  const app = await startOnReddit(() => LONG_REPLY);
  // Not awaited yet, because the change has to happen while the run is still typing.
  const run = app.ask('runNow', { agentId: 'a', waitUntilComplete: true });
  await app.seesTyping();
  expect(await change(app)).toMatchObject({ ok: true });
  // The run must be over before the replies are counted, or one that was published late would be
  // missed.
  await run;
  expect(app.replies()).toEqual([]);
});

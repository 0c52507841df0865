import { expect, test } from 'vitest';
import { REPLY, startOnReddit, THREAD } from './on-reddit.ts';

test('an agent answers on Reddit once, tells so everywhere, and rests when the site asks for it', async () => {
  const { reddit, ask } = await startOnReddit();
  const run = () => ask('runNow', { agentId: 'a', waitUntilComplete: true });
  const replies = () =>
    reddit.posts.flatMap(({ comments }) => comments.filter(({ author }) => author === 'ada'));
  expect(await run()).toEqual({ ok: true });
  const [{ comments }] = reddit.posts;
  const bea = comments.find(({ author }) => author === 'bea');
  expect(replies()).toMatchObject([{ text: REPLY, parent: bea?.id }]);
  const log = [{ reply: REPLY, model: 'qwen3:14b' }];
  expect(await ask('getAgents')).toMatchObject([{ state: { redditReplyCount: 1, log } }]);
  expect(await ask('getAnalyticsActions', {})).toMatchObject([
    { agentId: 'a', recipient: 'u/bea', content: REPLY },
  ]);

  await run();
  expect(replies()).toHaveLength(1);

  reddit.write(THREAD);
  reddit.trouble.writesTooMuch = true;
  await run();
  const [{ rateLimitedUntil }] = await ask('getAgents');
  expect(rateLimitedUntil).toBeGreaterThan(Date.now());
  expect(replies()).toHaveLength(1);
});

test('an agent that is deleted while it writes its reply leaves nothing on Reddit', async () => {
  const writing = Promise.withResolvers<void>();
  const deleted = Promise.withResolvers<void>();
  const { reddit, ask } = await startOnReddit(async () => {
    writing.resolve();
    await deleted.promise;
    return REPLY;
  });
  reddit.write(`${THREAD}${THREAD.replaceAll('customers', 'paying customers')}`);
  const run = ask('runNow', { agentId: 'a', waitUntilComplete: true });
  await writing.promise;
  expect(await ask('deleteAgent', 'a')).toEqual({ ok: true });
  deleted.resolve();
  await run;
  expect(reddit.posts.flatMap(({ comments }) => comments).filter(({ author }) => author === 'ada')).toEqual(
    [],
  );
});

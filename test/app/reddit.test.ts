import { pathToFileURL } from 'node:url';
import puppeteer from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { createReddit } from '../doubles/reddit/reddit.ts';
import { serveSites } from '../doubles/sites.ts';
import { startApplication, temporaryUserData } from './application.ts';

vi.setConfig({ testTimeout: 120_000 });

const THREAD = `
## How do you find your first customers?
r/SaaS by mila, 5h ago, 40 points

- otto, 4h ago, 30 points: I called ninety people from the public register.
- bea, 2h ago, 10 points: Did you ask anybody for money at all?
`;
const AGENT: Agent = {
  ...{ id: 'a', platform: 'reddit-reply', personaName: 'Ada', onboardingComplete: true },
  ...{ redditUsername: 'ada', keywords: ['customers'], subreddits: ['SaaS'], aiProvider: 'ollama' },
};
const PACE = pathToFileURL(`${import.meta.dirname}/../doubles/pace.ts`);

test('an agent answers on Reddit once, tells so everywhere, and rests when the site asks for it', async () => {
  const reddit = createReddit({ threads: THREAD, thinks: 50 });
  const sites = await serveSites({ 'reddit.com': reddit.site });
  onTestFinished(sites.close);
  const llm = await startLlm(({ user }) => {
    if (user.includes('Write the reply.')) return 'Ask for money first.';
    return user.includes('Return the numbers') ? '0' : '2';
  });
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData();
  const secrets = { available: false, seal: String, open: String };
  createStore({ userDataDir, secrets }).saveAgents([AGENT]);
  const port = String(await freePort());
  const app = await startApplication({
    userDataDir,
    env: {
      TARVO_DEBUG_PORT: port,
      TARVO_BROWSER_ARGS: sites.browserArgs,
      TARVO_PROVIDERS_URL: llm.url,
      NODE_OPTIONS: `--import=${PACE}`,
    },
  });
  await app.signIn();
  const browserURL = `http://127.0.0.1:${port}`;
  const browser = await vi.waitFor(() => puppeteer.connect({ browserURL }), { timeout: 30_000 });
  await browser.setCookie(reddit.session('ada'));
  await browser.disconnect();

  const run = () => app.ask('runNow', { agentId: 'a', waitUntilComplete: true });
  const replies = () =>
    reddit.posts.flatMap(({ comments }) => comments.filter(({ author }) => author === 'ada'));
  expect(await run()).toEqual({ ok: true });
  const [{ comments }] = reddit.posts;
  const bea = comments.find(({ author }) => author === 'bea');
  expect(replies()).toMatchObject([{ text: 'Ask for money first.', parent: bea?.id }]);
  const log = [{ reply: 'Ask for money first.', model: 'qwen3:14b' }];
  expect(await app.ask('getAgents')).toMatchObject([{ state: { redditReplyCount: 1, log } }]);
  expect(await app.ask('getAnalyticsActions', {})).toMatchObject([
    { agentId: 'a', recipient: 'u/bea', content: 'Ask for money first.' },
  ]);

  await run();
  expect(replies()).toHaveLength(1);

  reddit.write(THREAD);
  reddit.trouble.writesTooMuch = true;
  await run();
  const [{ rateLimitedUntil }] = await app.ask('getAgents');
  expect(rateLimitedUntil).toBeGreaterThan(Date.now());
  expect(replies()).toHaveLength(1);
});

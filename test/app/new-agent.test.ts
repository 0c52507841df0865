/*
 * Walks through setup as a new user would, from an empty store to an agent that has replied once
 * and is launched. The steps depend on each other: the login in the agent's browser enables the
 * next page, and the trial comes before the launch. Results are checked in three places: the
 * window, the stored agent, and the replies on the Reddit double.
 */
import puppeteer from 'puppeteer-core';
import { expect, test, vi } from 'vitest';
import { REPLY, startOnReddit } from './on-reddit.ts';

test('a new user sets up an agent, logs in for it, and sees its first reply', async () => {
  // `undefined` keeps the default writer, which returns `REPLY`, while `null` means no stored
  // agent and no session cookie.
  const { page, ask, replies, browserURL } = await startOnReddit(undefined, null);
  const click = (selector: string) => page.locator(selector).click();
  const fill = (selector: string, text: string) => page.locator(selector).fill(text);
  // The button adds an empty row, so the text belongs in the last one.
  const add = async (list: string, text: string) => {
    await click(`#${list}-add`);
    await fill(`#${list} li:last-child input`, text);
  };

  await click('#btn-add-agent');
  await click('#btn-switch-manual');
  await click('input[name="platform"][value="reddit-reply"]');
  await click('#next-1');

  await fill('#ob-name', 'Ada for Northwind');
  await fill('#ob-reddit-username', 'u/ada');
  await fill('#ob-bio', 'Sells an invoice tool, and knows what it is to wait for money.');
  await click('#next-2');
  // The same button is pressed twice on this page, and the second press has to wait for the
  // preview.
  await page.locator('#persona-preview-box').wait();
  await click('#next-2');

  await add('rd-subreddits-list', 'r/SaaS');
  await click('#next-3');
  await add('rd-keywords-list', 'customers');
  await click('#next-4');

  await click('.provider input[value="ollama"]');
  await click('.provider:has(input[value="ollama"]) .button:enabled::-p-text(Test connection)');
  await click('#next-5:enabled');

  await click('#btn-open-browser');
  const connect = () => puppeteer.connect({ browserURL, defaultViewport: null });
  // Connecting fails until the agent's browser listens, so it is tried again.
  const browser = await vi.waitFor(connect, { timeout: 280_000 });
  const login = await browser.waitForTarget((target) => target.url().includes('/login/'));
  const form = await login.page();
  await form?.locator('[name="username"]').fill('ada');
  await form?.$eval('form.login', (element) => (element as HTMLFormElement).submit());
  // Disconnecting leaves the browser open for the application.
  await browser.disconnect();
  await click('#next-6:enabled');

  await click('#btn-approve:enabled');
  await click('#btn-execute-trial');
  await page.locator('#trial-done ::-p-text(Replied in r/SaaS)').wait();
  // Arrays must also match in length, so this means exactly one reply.
  expect(replies()).toMatchObject([{ text: REPLY }]);

  await click('#risk-consent-checkbox');
  await click('#btn-launch:enabled');
  await page.locator('.agent-card-highlight ::-p-text(Ada for Northwind)').wait();
  const [agent] = await ask('getAgents');
  // The prefixes typed above are gone: `u/ada` is stored as `ada`, and `r/SaaS` as `SaaS`.
  expect(agent).toMatchObject({
    platform: 'reddit-reply',
    isDraft: false,
    onboardingComplete: true,
    schedulerOn: true,
    redditUsername: 'ada',
    subreddits: ['SaaS'],
    postFreqHrs: 2,
    aiProvider: 'ollama',
    ollamaModel: 'qwen3:14b',
    approvalMode: 'auto',
    commentLimitPerDay: 5,
  });

  expect(agent.keywords).toContain('customers');

  expect(await ask('runNow', { agentId: agent.id, waitUntilComplete: true })).toEqual({ ok: true });
  expect(replies(), 'nobody is answered again after the trial').toHaveLength(1);
  await page.locator(`#stat-posts-${agent.id} ::-p-text(1)`).wait();
});

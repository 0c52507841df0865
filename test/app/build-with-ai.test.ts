/*
 * Creates an agent through the guided set-up, from the product's address to a first published
 * reply, and then changes it in a chat. The tests act on two browsers: the application's window,
 * and the one in which the user logs in to the platform. The second test kills the program after
 * the trial has published its reply and goes through the same trial again, which must not publish
 * anything more.
 */
import puppeteer from 'puppeteer-core';
import { expect, test } from 'vitest';
import { NORTHWIND } from '../doubles/interview.ts';
import { REPLY, startOnReddit } from './on-reddit.ts';

test("an agent is created from a product's address, and then changed with one sentence", async () => {
  const { page, ask, replies, browserURL } = await startOnReddit(undefined, null);
  const click = (selector: string) => page.locator(selector).click();

  await click('#btn-add-agent');
  await page.locator('#ai-site-url').fill(NORTHWIND);
  await click('#ai-next-site');
  await click('#ai-goal-drive-awareness');
  await click('#ai-next-goal');
  await click('input[name="platform"][value="reddit-reply"]');
  await click('#ai-next-skill');

  // Each answer is offered as a chip. The click waits for its chip, so the answers follow the
  // questions in this order.
  for (const answer of ['u/maya_builds', "Yes, that's right", 'Only when relevant']) {
    await click(`.chips ::-p-text(${answer})`);
  }
  await click('.chat-card .button');
  await page.locator('#ai-review-content ::-p-text(u/maya_builds)').wait();
  // On the stand-in, users have the names with which they log in.
  await click('[data-edit="account"]');
  await page.locator('#ob-reddit-username').fill('u/ada');
  await click('[data-show="account"] .primary');
  await click('#ai-confirm-review');

  await click('#btn-open-browser');
  // The log-in page opens in a browser of its own, outside the window that `page` controls.
  // Disconnecting afterwards leaves that browser running for the agent.
  const browser = await puppeteer.connect({ browserURL, defaultViewport: null });
  const login = await browser.waitForTarget((target) => target.url().includes('/login/'));
  const form = await login.page();
  await form?.locator('[name="username"]').fill('ada');
  // Calling submit on the form sends it directly, without a click on a button.
  await form?.$eval('form.login', (element) => (element as HTMLFormElement).submit());
  await browser.disconnect();
  // The selector matches only when the button is enabled, so this waits until the set-up lets the
  // user go on.
  await click('#next-6:enabled');

  await page.locator(`#trial-draft ::-p-text(${REPLY})`).wait();
  await click('#btn-edit');
  await page.locator('#trial-edit').fill('Ask for money first, and for the name of whoever pays.');
  expect(replies(), 'nothing goes out unapproved').toEqual([]);
  await click('#btn-approve:enabled');
  await click('#btn-execute-trial');
  await page.locator('#trial-done').wait();
  // The edited text must go out, not the draft that the model wrote.
  expect(replies()).toMatchObject([{ text: 'Ask for money first, and for the name of whoever pays.' }]);

  await click('#risk-consent-checkbox');
  await click('#btn-launch:enabled');
  await page.locator('.agent-card-highlight ::-p-text(Maya for Northwind)').wait();
  const [agent] = await ask('getAgents');
  // The name was typed as u/ada but is stored without the prefix.
  expect(agent).toMatchObject({
    platform: 'reddit-reply',
    isDraft: false,
    onboardingComplete: true,
    schedulerOn: true,
    redditUsername: 'ada',
    subreddits: ['freelance', 'SaaS', 'smallbusiness'],
    aiProvider: 'tarvo-ai',
    approvalMode: 'manual',
    postFreqHrs: 2,
    agentGoal: 'build-authority',
    buildMode: 'ai',
  });

  await click(`#overflow-menu-${agent.id} button`);
  await click('[role="menuitem"]::-p-text(Edit with AI)');
  await page.locator('.chat-input textarea').fill('Three replies a day are enough.');
  await click('.chat-input .primary');
  await page.locator('.chat-card ::-p-text(5 → 3)').wait();
  // The card only proposes to lower the limit from 5 to 3. The stored value stays 5 until the user
  // accepts.
  expect((await ask('getAgents'))[0].commentLimitPerDay, 'nothing changes before it is taken').toBe(5);
  await click('.chat-card .primary');
  await page.locator('.chat-card ::-p-text(✓ Applied)').wait();
  expect((await ask('getAgents'))[0].commentLimitPerDay).toBe(3);
  expect(replies()).toHaveLength(1);
});

test('a text from a trial during which the program was killed is not published a second time', async () => {
  // This agent is stored with a finished persona but without a completed set-up, so tryOut can
  // begin at the review and skip the interview.
  const app = await startOnReddit(undefined, {
    onboardingComplete: false,
    isDraft: true,
    buildMode: 'ai',
    aiProvider: 'tarvo-ai',
    personaBio: 'Sells an invoice tool.',
    generatedPersona: 'Plain words.',
  });
  // Takes the page as a parameter, because the new start has another window and the same steps are
  // needed in both.
  const tryOut = async ({ page, tell }: Pick<typeof app, 'page' | 'tell'>) => {
    const click = (selector: string) => page.locator(selector).click();
    tell('openOnboarding', 'a');
    await click('#ai-confirm-review');
    await click('#btn-open-browser');
    await click('#next-6:enabled');
  };
  await tryOut(app);
  await app.page.locator('#btn-approve:enabled').click();
  await app.page.locator('#btn-execute-trial').click();
  // Kill the program only when the reply has arrived. Before that, a second one would be no
  // duplicate.
  await expect.poll(() => app.replies().length, { timeout: 280_000 }).toBe(1);
  await app.kill();

  const again = await app.start();
  await tryOut(again);
  // With its reply already under the post, the second trial has to end without a suitable post.
  await again.page.locator('#trial-finding-text ::-p-text(No suitable post found)').wait();
  expect(app.replies()).toHaveLength(1);
});

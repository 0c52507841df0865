/*
 * Opens the application on a data folder that already holds two agents, signs in, and changes the
 * agents through the menus of their cards. The steps build on each other: the copy is made from an
 * agent that was just switched to review, and only then is the original deleted. At the end, the
 * result is read back twice, from the running program and from the flags file on disk.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication, temporaryUserData } from './application.ts';

test("a new user sees the welcome once, and changes made on the agents' cards are stored", async () => {
  const maya = { id: 'maya', platform: 'reddit-reply', personaName: 'Maya', onboardingComplete: true };
  const paused = { ...maya, id: 'leo', personaName: 'Leo', healthPausedAt: 5, healthReason: 'No posts.' };
  const userDataDir = temporaryUserData({ 'config.json': { version: 2, agents: [maya, paused] } });
  const { page, ask, tell, signIn } = await startApplication({ userDataDir });
  const choose = async (id: string, item: string) => {
    // A locator waits until its element can be clicked, so the callers need no pauses between two
    // choices.
    await page.locator(`#overflow-menu-${id} button`).click();
    await page.locator(`.menu ::-p-text(${item})`).click();
  };
  const highlighted = (name: string) => page.locator(`.agent-card-highlight ::-p-text(${name})`).wait();

  await signIn();
  await page.locator('.intro ::-p-text(Skip)').click();
  await choose('maya', 'Switch to review');
  await page.locator('#agents-human-grid #agent-card-maya').wait();
  await choose('maya', 'Duplicate');
  await highlighted('Maya (copy)');
  await choose('maya', 'Delete');
  await page.locator('.question .danger').click();
  await page.locator('.banner ::-p-text(Try again)').click();
  await page.locator('#agent-card-leo ::-p-text(next run in)').wait();
  await page.waitForSelector('.banner ::-p-text(not finding posts)', { hidden: true });

  tell('openDashboard', 'leo');
  await highlighted('Leo');
  // Arrays must match in length too, so this also proves that the original Maya is gone.
  expect(await ask('getAgents')).toMatchObject([
    { id: 'leo', schedulerOn: true, healthPausedAt: null, healthReason: null },
    { personaName: 'Maya (copy)', approvalMode: 'manual', schedulerOn: false },
  ]);
  const flags = JSON.parse(readFileSync(join(userDataDir, 'tarvo-ai/flags.json'), 'utf8'));
  expect(flags).toMatchObject({ hasSeenIntro: true });
});

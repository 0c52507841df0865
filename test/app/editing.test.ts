/*
 * Leaves the set-up of an agent early in three ways: closing the window, going back, and killing
 * the process. A new agent must survive as a draft in the configuration on disk. An existing one
 * must get its scheduler back, which `isOn` follows through `ask`.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication, temporaryUserData } from './application.ts';

test('closing the window during the set-up loses nothing that was typed', async () => {
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const app = await startApplication({ userDataDir });
  await app.signIn();
  await app.page.locator('#btn-add-agent').click();
  await app.page.locator('#btn-switch-manual').click();
  await app.page.locator('#next-1').click();
  await app.page.locator('#ob-name').wait();
  await app.page.type('#ob-name', 'Ada');
  await app.page.type('#ob-bio', 'Bakes bread');
  await app.page.close();
  await app.exited;
  const { agents } = JSON.parse(readFileSync(join(userDataDir, 'tarvo-ai/config.json'), 'utf8'));
  expect(agents).toMatchObject([{ isDraft: true, personaName: 'Ada', personaBio: 'Bakes bread' }]);
});

test('an agent that was only looked at continues to work, even if the application was killed meanwhile', async () => {
  const agent = { id: 'a', platform: 'reddit-reply', personaName: 'Ada', onboardingComplete: true };
  const userDataDir = temporaryUserData({
    'flags.json': { hasSeenIntro: true },
    'config.json': { version: 2, agents: [{ ...agent, schedulerOn: true, postFreqHrs: 5 }] },
  });
  const app = await startApplication({ userDataDir });
  await app.signIn();
  const isOn = async ({ ask }: typeof app) => (await ask('getAgents'))[0].schedulerOn;
  expect(await isOn(app)).toBe(true);
  app.tell('openOnboarding', 'a');
  await app.shows('onboarding');
  await app.page.locator('#next-1').wait();
  // Opening the set-up has switched the scheduler off, which is the state that must not outlive
  // the visit.
  expect(await isOn(app)).toBe(false);
  await app.page.locator('#btn-back-to-agents').click();
  await app.shows('main');
  // Polls, since the main view may show before the scheduler is on again.
  await expect.poll(() => isOn(app)).toBe(true);

  app.tell('openOnboarding', 'a');
  await app.shows('onboarding');
  await app.page.locator('#next-1').wait();
  await app.kill();
  // Starts on the same folder, so it finds what the killed process left behind. Nobody opens or
  // closes the set-up this time: the start itself has to bring the scheduler back.
  const again = await startApplication({ userDataDir });
  await again.signIn();
  await expect.poll(() => isOn(again)).toBe(true);
});

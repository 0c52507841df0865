/*
 * Gives an agent one logged reply, looks it up under Analytics, and exports it through the page to
 * a path typed into the save dialog.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication, temporaryUserData } from './application.ts';

test('Analytics shows what an agent did, and exports it to a file that the user chooses', async () => {
  // One timestamp serves three times: as the time of the reply, cut to its first ten characters as
  // the day of the state file, and as the start of the expected CSV row.
  const at = new Date(Date.now() - 60_000).toISOString();
  const reply = {
    type: 'reply',
    at,
    reply: 'Send them on the same day.',
    url: 'https://reddit.com/1',
    thread: [{ role: 'parent', author: 'u/Bob', text: 'How?' }],
  };
  const userDataDir = temporaryUserData({
    'flags.json': { hasSeenIntro: true },
    'config.json': {
      version: 2,
      agents: [{ id: 'maya', platform: 'reddit-reply', personaName: 'Maya', onboardingComplete: true }],
    },
    'reddit-reply-state-maya.json': { date: at.slice(0, 10), log: [reply] },
  });
  const { page, signIn } = await startApplication({ userDataDir });
  await signIn();
  await page.locator('nav button::-p-text(Analytics)').click();
  await page.locator('.activity tbody ::-p-text(Send them on the same day.)').wait();

  const file = join(userDataDir, 'replies.csv');
  await page.locator('#tab-runs ::-p-text(Export CSV)').click();
  // Holds the export back until the dialog has counted exactly the one reply.
  await page.waitForFunction(() => document.querySelector('.modal .aside')?.textContent === '1 row');
  await page.locator('#analytics-export-modal .primary').click();
  await page.locator('#save-path').fill(file);
  await page.keyboard.press('Enter');
  // The toast reports the end of the export, so the file can be read after it.
  await page.locator('.toast::-p-text(Exported 1 row.)').wait();
  expect(readFileSync(file, 'utf8')).toContain(`${at},Maya,maya,reddit,reddit-reply,public,`);
});

/*
 * Types into the set-up of a new agent, closes the page, and reads from the configuration on disk
 * what was kept.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication, temporaryUserData } from './application.ts';

test('closing the window in the middle of a set-up loses nothing that was typed', async () => {
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const app = await startApplication({ userDataDir });
  await app.signIn();
  await app.page.locator('#btn-add-agent').click();
  await app.page.locator('#next-1').click();
  await app.page.locator('#ob-name').wait();
  await app.page.type('#ob-name', 'Ada');
  await app.page.type('#ob-bio', 'Bakes bread');
  await app.page.close();
  // Waits for the process to end, because the draft may still be on its way to the disk when the
  // page closes.
  await app.exited;
  const { agents } = JSON.parse(readFileSync(join(userDataDir, 'tarvo-ai/config.json'), 'utf8'));
  expect(agents).toMatchObject([{ isDraft: true, personaName: 'Ada', personaBio: 'Bakes bread' }]);
});

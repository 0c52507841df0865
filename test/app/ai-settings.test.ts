/*
 * Sets up a provider in the settings window, with a local model server and a local keyring, and
 * then starts the application again to read the settings back. In between, the key is searched for
 * in the program's output and in its data folder.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startKeyring } from '../doubles/keyring.ts';
import { json, startLlm } from '../doubles/llm.ts';
import { filesWith, startApplication, temporaryUserData } from './application.ts';

const KEY = 'sk-proj-0123456789abcdefghijklmnopqrstuvwxyz';
const CARD = '.provider:has(input[value="openai"])';

test('a provider is chosen, tested and saved, and nobody else gets its key', async () => {
  const keyring = await startKeyring();
  onTestFinished(() => keyring.close());
  // The refusal repeats the key, so the page has to show the message without that part.
  const llm = await startLlm(() => json({ error: { message: `Incorrect API key provided: ${KEY}` } }, 401));
  onTestFinished(() => llm.close());
  const env = { ...keyring.env, TARVO_PROVIDERS_URL: llm.url };
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const app = await startApplication({ userDataDir, env });
  await app.signIn();
  const { page } = app;
  const openSettings = async () => {
    await page.locator('#btn-profile').click();
    await page.locator('.menu [role=menuitem]::-p-text(AI settings)').click();
  };
  const told = (text: string) => page.locator(`${CARD} .test-result ::-p-text(${text})`).wait();

  await openSettings();
  await page.locator(`${CARD} > label`).click();
  await page.locator(`${CARD} .key-field input`).fill(KEY);
  await page.locator(`${CARD} button::-p-text(Fetch models)`).click();
  await page.locator(`${CARD} .model-list label`).click();
  await page.locator(`${CARD} button::-p-text(Test connection)`).click();
  await told('Incorrect API key');
  expect(await page.$eval(`${CARD} .test-result`, (result) => result.textContent)).not.toContain(KEY);

  // The same server now answers normally, so the second test of the connection succeeds without
  // any change to the form.
  llm.answer = () => 'A short joke.';
  await page.locator(`${CARD} button::-p-text(Test connection)`).click();
  await told('A short joke.');
  expect(llm.requests.at(-1)).toMatchObject({
    headers: { authorization: `Bearer ${KEY}` },
    body: { model: 'gpt-4o' },
    user: expect.stringContaining('joke'),
  });
  await page.locator('#ai-settings-modal .primary').click();
  await page.waitForSelector('#ai-settings-modal', { hidden: true });
  // The files can be searched only once the program has ended.
  await app.end();

  expect(app.output()).not.toContain(KEY);
  expect(filesWith(KEY, userDataDir)).toEqual([]);
  // Folder and keyring are those of the first start. Since no file contains the key as plain text,
  // getting it back here shows that it was kept in another form or place.
  const again = await startApplication({ userDataDir, env });
  await again.shows('main');
  expect(await again.ask('getDefaultAi')).toEqual({
    aiProvider: 'openai',
    apiKey: KEY,
    customBaseUrl: '',
    openaiModel: 'gpt-4o',
    openaiModelName: 'gpt-4o',
    visionEnabled: true,
  });
});

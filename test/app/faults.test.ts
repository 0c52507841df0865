/*
 * Starts the application under bad conditions and checks how far the damage reaches. A busy port,
 * a broken configuration or an unreachable display must leave it usable, and a damaged e-mail
 * database pauses automation until the user resumes it. Conditions it cannot work with must end it
 * with a clear sentence.
 */
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { launch, startApplication, temporaryUserData } from './application.ts';

test('a port in use and a damaged file affect only what needs them, and are logged', async () => {
  // Port 0 lets the system pick a free port, which is known only once 'listening' has fired.
  // Whoever connects is hung up on at once.
  const other = createServer((socket) => socket.end()).listen(0, '127.0.0.1');
  onTestFinished(() => void other.close());
  await once(other, 'listening');
  const port = (other.address() as { port: number }).port;
  const userDataDir = temporaryUserData();
  const dataDir = join(userDataDir, 'tarvo-ai');
  mkdirSync(dataDir);
  // Breaks off in the middle of an agent, so it cannot be parsed.
  writeFileSync(join(dataDir, 'config.json'), '{"version": 2, "agents": [{"id": ');

  const app = await startApplication({ userDataDir, env: { TARVO_DEBUG_PORT: String(port) } });
  await app.signIn();
  await expect.poll(app.output).toContain(`until port ${port} is free`);
  await app.page.locator('.warnings ::-p-text(config.json cannot be read)').wait();
  // Saving still works, and the damaged content must not be lost by it: a copy with "unreadable"
  // in its name keeps the original text.
  expect(await app.ask('setDefaultAi', { aiProvider: 'ollama' })).toEqual({ ok: true });
  const [kept] = readdirSync(dataDir).filter((name) => name.includes('unreadable'));
  expect(readFileSync(join(dataDir, kept ?? ''), 'utf8')).toContain('"agents": [{"id": ');
});

test('if the list of people who must not be written to was damaged, nothing is sent until the user resumes automation', async () => {
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  writeFileSync(join(userDataDir, 'email-outreach.db'), 'no database');
  const flags = () => JSON.parse(readFileSync(join(userDataDir, 'tarvo-ai/flags.json'), 'utf8'));

  const app = await startApplication({ userDataDir });
  await app.signIn();
  await app.page.locator('.warnings ::-p-text(Nothing goes out by itself)').wait();
  const resume = app.page.locator('.session-paused button');
  await resume.wait();
  expect(await app.ask('getAutomationSessionState')).toMatchObject({ paused: true });
  // The reason for the pause is on disk as well, in the flags, and resuming has to clear it there
  // too.
  expect(flags()).toMatchObject({ protectionLost: true });
  await resume.click();
  await expect.poll(() => app.ask('getAutomationSessionState')).toMatchObject({ paused: false });
  expect(flags()).toMatchObject({ protectionLost: false });
});

// Each row holds the title, the environment that causes the failure, and a part of the expected
// message.
test.each([
  [
    'without a browser',
    { TARVO_BROWSER: '/nowhere/chromium' },
    'TARVO_BROWSER names "/nowhere/chromium", but there is no such program.',
  ],
  [
    'with a browser that does not start',
    { TARVO_BROWSER: '/bin/false', TARVO_WINDOW_PORT: '' },
    '/bin/false did not start. Start it by hand',
  ],
  [
    'with an invalid backend address',
    { API_BASE_URL: 'https://a b' },
    'API_BASE_URL names "https://a b", but that',
  ],
  ['with an invalid data folder', { TARVO_USER_DATA: '/dev/null' }, 'cannot use its folder /dev/null: '],
])('%s the start ends with one sentence', async (_what, env, sentence) => {
  const { exited, output } = await launch({ env });
  // An exit code of 1 and no signal: the process ended by itself and was not killed.
  expect(await exited).toEqual([1, null]);
  expect(output()).toContain(sentence);
});

test('a display that cannot be reached is treated like none', async () => {
  const app = await startApplication({ env: { TARVO_HEADLESS: '', DISPLAY: ':98765' } });
  // Reaching the sign-in shows that the start went on without windows.
  await app.shows('signin');
  expect(app.output()).toContain('There is no display: running without windows.');
});

import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startKeyring } from '../doubles/keyring.ts';
import { launch, startApplication, temporaryUserData } from './application.ts';

// Up to three starts of the whole application, on a machine that may be busy.
vi.setConfig({ testTimeout: 120_000 });

test('a person signs in and out; a second start shows the first one; closing the window ends it', async () => {
  const app = await startApplication();
  await app.shows('signin');
  await app.signIn();
  expect(await app.ask('getAgents')).toEqual([]);

  const second = await launch({ userDataDir: app.userDataDir });
  expect(await second.exited).toEqual([0, null]);
  expect(second.output()).toBe('');

  app.tell('openOnboarding');
  await app.shows('onboarding');
  app.tell('logout');
  await app.shows('signin');
  await app.page.close();
  expect(await app.exited).toEqual([0, null]);
});

test('with a keychain the next start is signed in, also after a kill; without one it asks again', async () => {
  const keyring = await startKeyring();
  onTestFinished(() => keyring.close());
  const userDataDir = temporaryUserData();
  const first = await startApplication({ userDataDir, env: keyring.env });
  await first.signIn();
  await first.kill();

  const second = await startApplication({ userDataDir, env: keyring.env });
  await second.shows('main');
  await second.end();

  const without = await startApplication({ userDataDir });
  await without.shows('signin');
  expect(without.output()).toContain('no keychain');
});

test('a taken port and a broken file cost what needs them, and are told in the log', async () => {
  const other = createServer((socket) => socket.end()).listen(0, '127.0.0.1');
  onTestFinished(() => void other.close());
  await once(other, 'listening');
  const port = (other.address() as { port: number }).port;
  const userDataDir = temporaryUserData();
  const dataDir = join(userDataDir, 'tarvo-ai');
  mkdirSync(dataDir);
  writeFileSync(join(dataDir, 'config.json'), '{"version": 2, "agents": [{"id": ');

  const app = await startApplication({ userDataDir, env: { TARVO_DEBUG_PORT: String(port) } });
  await app.signIn();
  await expect.poll(app.output, { timeout: 20_000 }).toContain(`until port ${port} is free`);
  expect(app.output()).toContain('config.json cannot be read');
  expect(await app.ask('setDefaultAi', { aiProvider: 'ollama' })).toEqual({ ok: true });
  const [kept] = readdirSync(dataDir).filter((name) => name.includes('unreadable'));
  expect(readFileSync(join(dataDir, kept ?? ''), 'utf8')).toContain('"agents": [{"id": ');
});

test('without a browser one sentence says what to install', async () => {
  const { exited, output } = await launch({ env: { TARVO_BROWSER: '/nowhere/chromium' } });
  expect(await exited).toEqual([1, null]);
  expect(output()).toContain('TARVO_BROWSER names "/nowhere/chromium", but there is no such program.');
});

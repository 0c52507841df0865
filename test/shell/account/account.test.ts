import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { pressButton } from '../../account-service/press-button.ts';
import { accountService } from '../../account-service/service.ts';
import { launchTestBrowser } from '../../doubles/chromium.ts';
import { keychain, temporaryFolder } from '../../store/temporary.ts';
import { testHost } from '../host.ts';
import { account, IN_AN_HOUR, NOWHERE, strangeBackend, token } from './fixture.ts';

test('signing in takes one click in a real browser, which does not keep the token', async () => {
  const { url } = await accountService(temporaryFolder());
  const app = account(url);
  await using browser = await launchTestBrowser();
  const page = await browser.newPage();
  await page.goto(`${url}/auth/google?callback=${encodeURIComponent(await app.begin())}`);
  await Promise.all([page.waitForNavigation(), page.click('button')]);
  expect(await page.title()).toBe('Signed in to Tarvo AI');
  expect(page.url()).not.toContain('token');
  expect(app.session.currentUser()?.name).toBeTruthy();
  expect(app.shown).toEqual(['main']);
});

test('the session survives a restart only if there is a keychain', async () => {
  const { url } = await accountService(temporaryFolder());
  const app = account(url);
  await app.signIn();
  const known = app.session.getStoredToken() ?? '';
  expect(app.host.text('session.enc')).not.toContain(known);

  const restarted = account(url, { host: app.host });
  expect(restarted.isSignedOut()).toBe(true);
  expect(await restarted.checkSession()).toBe(true);
  expect(restarted.isSignedOut()).toBe(false);
  expect(restarted.session.currentUser()).toEqual(app.session.currentUser());

  const without = account(url, { host: app.host, secrets: keychain('k1', false) });
  expect(await without.checkSession()).toBe(false);
  expect(without.isSignedOut(), 'nobody could stop what agents do').toBe(true);
  await without.signIn();
  expect(without.isSignedOut()).toBe(false);
  expect(without.session.getStoredToken()).not.toBe(known);
  expect(existsSync(app.host.path('session.enc'))).toBe(false);
});

test('a token that an earlier version stored unsealed is accepted, and sealed', async () => {
  const { url, signIn } = await accountService(temporaryFolder());
  const host = testHost();
  const plain = await signIn();
  host.put('session.enc', plain);
  expect(await account(url, { host }).checkSession()).toBe(true);
  expect(host.text('session.enc')).not.toContain(plain);
  expect(await account(url, { host }).checkSession()).toBe(true);
});

test('only the browser that the app opened can complete the sign-in', async () => {
  const { url, signIn } = await accountService(temporaryFolder());
  const app = account(url);
  const callback = await app.begin();
  const foreign = new URL(callback);
  foreign.searchParams.set('token', await signIn());
  foreign.searchParams.set('state', 'guessed');
  expect((await fetch(foreign)).status).toBe(403);
  foreign.searchParams.delete('state');
  expect((await fetch(foreign)).status).toBe(403);
  expect(app.session.getStoredToken()).toBeNull();
  expect(app.host.events).toEqual([]);

  await fetch(await pressButton(url, callback));
  expect(app.shown).toEqual(['main']);
});

test('a new sign-in cancels the unfinished one', async () => {
  const { url } = await accountService(temporaryFolder());
  const app = account(url);
  const left = await app.begin();
  await app.signIn();
  expect(app.shown).toEqual(['main']);
  await expect(fetch(left)).rejects.toThrow();
});

test.each([
  ['the service reports a failure', 'error=oauth_failed', 'oauth_failed'],
  ['it comes back with nothing', '', 'oauth_failed'],
  ['the token is forged', `token=${token({ name: 'Eve', exp: IN_AN_HOUR() })}`, 'invalid_token'],
])('the sign-in page shows an error when %s', async (_case, answer, event) => {
  const { url } = await accountService(temporaryFolder());
  const app = account(url);
  const page = await fetch(`${await app.begin()}&${answer}`);
  expect(await page.text()).toContain('The sign-in did not work');
  expect(app.host.events).toEqual([['auth-error', event]]);
  expect(app.session.getStoredToken()).toBeNull();
  expect(app.shown).toEqual([]);
});

test('a sign-in whose token cannot be checked fails with the reason', async () => {
  const app = account(await strangeBackend(), { timeoutMs: 50 });
  await fetch(`${await app.begin()}&token=x`);
  expect(app.host.events).toEqual([['auth-error', 'Timeout']]);
});

const HTML = { status: 502, headers: { 'content-type': 'text/html' }, body: '<h1>Bad gateway</h1>' };

test.each([
  ['does not answer', () => NOWHERE, undefined],
  ['is silent', () => strangeBackend(), 50],
  ['answers with a page of somebody else', () => strangeBackend(HTML), undefined],
  ['is behind a proxy that forbids it', () => strangeBackend({ ...HTML, status: 403 }), undefined],
  ['has failed', () => strangeBackend({ status: 500, body: '{"ok":false,"error":"database"}' }), undefined],
])('while the backend %s, the session is valid until its own expiry', async (_case, backend, timeoutMs) => {
  const url = await backend();
  const start = async (stored: string) => {
    const host = testHost();
    host.put('session.enc', stored);
    const app = account(url, { host, timeoutMs });
    return { valid: await app.checkSession(), user: app.session.currentUser() };
  };
  const ada = { name: 'Ädä 🦊', email: 'ada@northwind.test' };
  expect(await start(token({ ...ada, exp: IN_AN_HOUR() }))).toEqual({ valid: true, user: ada });
  expect(await start(token({ ...ada, exp: IN_AN_HOUR() - 7200 }))).toEqual({ valid: false, user: null });
  expect(await start(token(ada))).toEqual({ valid: false, user: null });
  expect(await start('of.another.form')).toEqual({ valid: false, user: null });
});

test('a session that the backend refuses is deleted', async () => {
  const { url } = await accountService(temporaryFolder());
  const host = testHost();
  host.put('session.enc', token({ name: 'Ada', exp: IN_AN_HOUR() }));
  expect(await account(url, { host }).checkSession()).toBe(false);
  expect(existsSync(host.path('session.enc'))).toBe(false);
});

test('signing out ends the session in the app and at the backend', async () => {
  const { url, call } = await accountService(temporaryFolder());
  const app = account(url);
  await app.signIn();
  const known = app.session.getStoredToken() ?? '';
  expect(await app.ask('logout')).toEqual({ ok: true });
  expect([app.session.getStoredToken(), app.session.currentUser()]).toEqual([null, null]);
  expect(app.isSignedOut()).toBe(true);
  await expect.poll(async () => (await call('/llm/ping', known)).status).toBe(401);
  expect(await app.ask('logout')).toEqual({ ok: true });
  expect(app.shown).toEqual(['main', 'sign-in', 'sign-in']);
  expect(await account(url, { host: app.host }).checkSession()).toBe(false);
});

test('an expired session is deleted, and the page is told', async () => {
  const { url } = await accountService(temporaryFolder());
  const app = account(url);
  await app.signIn();
  app.sessionExpired();
  expect(app.host.events).toEqual([['session-expired', undefined]]);
  expect(app.isSignedOut(), 'the page that tells so can stop them').toBe(false);
  expect([app.session.getStoredToken(), app.session.currentUser()]).toEqual([null, null]);
});

test('requests about terms and feedback return the answer of the backend', async () => {
  const { url } = await accountService(temporaryFolder());
  const app = account(url);
  const acceptance = { termsVersion: '2020-01-01', agentId: 'a1', platform: 'twitter-reply' };
  const feedback = { rating: null, message: 'Good' };
  expect(await app.ask('get-terms-acceptance')).toEqual({ ok: false, error: 'not_signed_in' });
  expect(await app.ask('accept-terms', acceptance)).toEqual({ ok: false, error: 'not_signed_in' });
  expect(await app.ask('submit-feedback', feedback)).toEqual({ ok: false, error: 'not_logged_in' });

  await app.signIn();
  const refused = await app.ask('accept-terms', acceptance);
  expect(refused).toMatchObject({ ok: false, currentVersion: expect.any(String) });
  expect(await app.ask('accept-terms', { ...acceptance, termsVersion: '' })).toEqual({ ok: true });
  expect(await app.ask('get-terms-acceptance')).toMatchObject({ ok: true, accepted: true });
  expect(await app.ask('submit-feedback', feedback)).toEqual({ ok: true });
});

test.each([
  ['Timeout', undefined],
  ['Invalid JSON', HTML],
  ['session_expired', { status: 401, body: '{}' }],
])('a failed call returns the error "%s"', async (error, answer) => {
  const host = testHost();
  host.put('session.enc', token({}));
  const timeoutMs = answer ? undefined : 50;
  const app = account(await strangeBackend(answer), { host, timeoutMs });
  expect(await app.ask('submit-feedback', { rating: 1, message: '' })).toEqual({ ok: false, error });
});

test('only calls to the hosted model contain the session', async () => {
  const { url } = await accountService(temporaryFolder());
  const app = account(url);
  const { withTarvoAi } = app.session;
  const config = { provider: 'tarvo-ai' };
  expect(withTarvoAi(config)).toBe(config);
  expect(config).toEqual({ provider: 'tarvo-ai', tarvoAiToken: '', apiBaseUrl: url });
  await app.signIn();
  const tarvoAiToken = app.session.getStoredToken();
  expect(withTarvoAi(config, 'reply')).toMatchObject({ tarvoAiToken, purpose: 'reply' });
  expect(withTarvoAi({ provider: 'claude' }, 'reply')).toEqual({ provider: 'claude' });
});

test('a kill while a session is written leaves either the old or the new one', async () => {
  const host = testHost();
  const source = (name: string) => JSON.stringify(new URL(`../../../src/${name}`, import.meta.url).href);
  const writer = `
    const { createSessionFile } = await import(${source('shell/account/session-file.ts')});
    const seal = (text) => Buffer.from('k1:' + text).toString('base64');
    const session = createSessionFile(${JSON.stringify(host.path('session.enc'))}, { available: true, seal });
    for (let turn = 0; ; turn++) {
      session.keep('a.' + String(turn % 10).repeat(200_000) + '.z');
      if (turn === 1) console.log('writing');
    }`;
  for (let kill = 0; kill < 3; kill++) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', writer]);
    await once(child.stdout, 'data');
    child.kill('SIGKILL');
    await once(child, 'exit');
    expect(account(NOWHERE, { host }).session.getStoredToken()).toMatch(/^a\.(\d)\1{199999}\.z$/);
  }
});

test('a session that cannot be stored is valid until the program ends, and the user is told', async () => {
  const { url } = await accountService(temporaryFolder());
  const host = testHost();
  const secrets = {
    ...keychain(),
    seal: () => {
      throw new Error('The keychain is locked.');
    },
  };
  const app = account(url, { host, secrets });
  await app.signIn();
  expect(app.session.getStoredToken()).toBeTruthy();
  expect(host.host.sendLog).toHaveBeenCalledWith({
    level: 'warn',
    msg: 'You will be asked to sign in again at the next start: The keychain is locked.',
  });
});

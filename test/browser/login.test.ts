/*
 * Drives the login handlers of the agents' browser against a double of X and checks both their
 * answers and what they write to the agent store. The tests share one application and one browser
 * profile, so cookies carry over from test to test, while the login state in the store is wiped
 * before each. The order therefore matters: the first test performs the real login, and the next
 * two rely on its cookie. The shared browser variable is replaced when a restart is simulated, so
 * that later tests and the final shutdown use the new one.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import type { Channel, PayloadOf } from '../../src/shared/shared.ts';
import { logInToX, STAYS, xLogin } from '../doubles/x-login.ts';
import { type Application, BOUNDS, openApplication } from './harness.ts';

/** The first version had a single agent without a platform, which was always for X. */
const NO_PLATFORM = undefined as never;

let app: Application;
let browser: AgentBrowser;
beforeAll(async () => {
  app = await openApplication({ 'x.com': xLogin }, [
    'twitter-reply',
    'github-twitter',
    'reddit-reply',
    'email-outreach',
    NO_PLATFORM,
  ]);
  browser = app.start();
});
afterAll(async () => {
  await browser?.shutDown();
  await app?.close();
});
// Keeps only the id and platform of each agent, which drops the login results of the test before.
// The event array is emptied in place because the harness holds the same array.
beforeEach(() => {
  app.store.saveAgents(app.store.loadAgents().map(({ id, platform }) => ({ id, platform }) as never));
  app.events.length = 0;
});

const ask = <C extends Channel>(channel: C, payload?: PayloadOf<C>): unknown =>
  browser.handlers[channel]?.(payload as never, { via: 'app' });
const states = () => app.store.loadAgents().map(({ platform, loggedIn }) => [platform, loggedIn]);
/**
 * In the order in which the agents were passed to openApplication. Here undefined means that no
 * login state was stored, which differs from false, the result of a failed check.
 */
const ON_X = [
  ['twitter-reply', true],
  ['github-twitter', true],
  ['reddit-reply', undefined],
  ['email-outreach', undefined],
  [NO_PLATFORM, true],
];
const NOT_SEEN = 'Still not seeing a login cookie. Please complete login in the browser tab.';

test('a login in the window is valid for all agents of the platform, also after a new view and a restart', async () => {
  await app.windowPage.evaluate(() => (document.activeElement as HTMLElement).blur());
  await ask('set-browser-bounds', BOUNDS);
  // Not awaited yet, because the handler answers only after the login below has been completed.
  const answer = ask('open-browser-for-login');
  await expect.poll(() => app.events).toContainEqual(['browser-meta', { url: 'https://x.com/i/flow/login' }]);
  await logInToX(app.sites, app.windowPage);
  expect(await answer).toEqual({ ok: true, error: null });
  expect(states()).toEqual(ON_X);
  // Three agents change their state, yet a single event announces it.
  expect(app.events.filter(([event]) => event === 'calendar-updated')).toEqual([
    ['calendar-updated', { agentsChanged: true }],
  ]);

  await browser.recycleView('stalled');
  expect(await ask('check-agent-login', 'agent-github-twitter')).toMatchObject({ ok: true, loggedIn: true });

  // The restart uses the same user data directory, so the login has to come from the profile on
  // disk.
  await browser.shutDown();
  browser = app.start();
  const { page } = await browser.newHiddenPage();
  await page.goto('https://x.com/home');
  expect(await page.$eval('h1', (title) => title.textContent)).toBe('Home of Ada');
  await page.close();
});

test('a login is confirmed only on an open page of the platform', async () => {
  // The login cookie from the test before still exists, but the agent page is not on X. After the
  // visit to x.com below, the same question succeeds without a new login.
  expect(await ask('confirm-login', 'github-twitter')).toEqual({ ok: false, error: NOT_SEEN });
  expect(states()[0]).toEqual(['twitter-reply', undefined]);
  await (await browser.getAgentPage()).goto('https://x.com/home');
  expect(await ask('confirm-login', 'github-twitter')).toEqual({ ok: true });
  expect(states()).toEqual(ON_X);
  expect(await ask('confirm-login', 'email-outreach')).toEqual({ ok: false, error: NOT_SEEN });
});

test('the login of every agent can be checked, whatever the agent page shows', async () => {
  await (await browser.getAgentPage()).goto('about:blank');
  expect(await ask('check-agent-login', 'agent-twitter-reply')).toMatchObject({
    ok: true,
    platform: 'twitter',
    loggedIn: true,
    required: true,
  });
  expect(await ask('check-agent-login', 'agent-reddit-reply')).toMatchObject({
    platform: 'reddit',
    loggedIn: false,
  });
  const page = await browser.getAgentPage();
  // A session cookie on the threads.net domain does not count as a login, so threads is still
  // reported as missing.
  const outdated = { name: 'sessionid', value: 'a', domain: '.threads.net', path: '/' };
  await page.browserContext().setCookie(outdated);
  expect(await browser.missingLogin({ platform: 'threads-reply' }, page, 'trial')).toBe('threads');
  // The gap in the pattern skips the second agent, github-twitter.
  const [x, , reddit, email] = app.store.loadAgents();
  expect(x).toMatchObject({
    loggedIn: true,
    loginStatusSource: 'mcp-preflight',
    lastLoggedInAt: x.loginCheckedAt,
  });
  // A failed check stores false but no time of a last login. The e-mail agent needs no login, and
  // nothing is stored for it.
  expect([reddit.loggedIn, reddit.lastLoggedInAt, email.loggedIn]).toEqual([false, undefined, undefined]);
  expect(await ask('check-agent-login', 'agent-email-outreach')).toEqual({
    ok: true,
    required: false,
    platform: null,
    loggedIn: null,
  });
  expect(await ask('check-agent-login', 'agent-gone')).toEqual({ ok: false, error: 'Agent not found' });
});

test('whoever is logged in already is told so, also where the site goes on showing its login page', async () => {
  const page = await browser.getAgentPage();
  const login = { name: 'auth_token', domain: '.x.com', path: '/', secure: true };
  // This cookie value makes the double keep showing its login page. The handler must therefore
  // answer from the cookie and not wait for the page to move on.
  await page.browserContext().setCookie({ ...login, value: STAYS });
  expect(await ask('open-browser-for-login')).toEqual({ ok: true, error: null });
  expect(page.url()).toBe('https://x.com/i/flow/login');
});

test('a login page that cannot be reached is reported', async () => {
  // Only x.com is served, so the name of the Threads host does not resolve. The same error text
  // must reach both the caller and the log.
  const error = 'net::ERR_NAME_NOT_RESOLVED at https://www.threads.com/login';
  expect(await ask('open-browser-for-threads-login')).toEqual({ ok: false, error });
  expect(app.host.sendLog).toHaveBeenCalledWith({ level: 'error', msg: `Browser error: ${error}` });
});

// Older versions used the user's desktop Chrome. Its logins are copied once, or it is still used if the user
// wants that.

import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import { createBackgroundBrowser } from '../../src/platform/platform.ts';
import { type Desktop, startDesktop } from '../doubles/desktop.ts';
import { freePort } from '../doubles/port.ts';
import { type Application, BOUNDS, openApplication } from './harness.ts';

/**
 * Opened anew for each test and closed after it, so cookies, requests and the login profile of one
 * test cannot reach the next.
 */
let app: Application;
beforeEach(async () => {
  app = await openApplication({ 'x.com': ({ url }) => `<title>${url.pathname}</title>` }, ['twitter-reply']);
});
afterEach(async () => {
  await app.close();
});

/**
 * The cookie spec counts expiry in seconds, so the milliseconds are divided by 1000; 9999 more is
 * under three hours. Without an expiry it would be a session cookie, which need not outlive the
 * browser that set it.
 */
const cookie = (name: string, value: string) => ({
  name,
  value,
  domain: '.x.com',
  path: '/',
  expires: Date.now() / 1000 + 9999,
});

test('logins are copied from the older browser once, without visiting a site or replacing newer ones', async () => {
  const earlier = createBackgroundBrowser({
    profileDir: join(app.store.dataDir, 'browser-profile'),
    port: await freePort(),
  });
  // Both cookies have to be in the older profile, and its browser ended, before the new one
  // starts. The two then differ in one way: auth_token will have a newer rival, twid will not.
  await earlier.setCookies([cookie('auth_token', 'old'), cookie('twid', 'u=1')]);
  await earlier.end();

  const browser = app.start();
  const page = await browser.getAgentPage();
  // Set before the copying, so that the same name exists on both sides. The newer value has to
  // win, while twid, which is missing here, is filled in.
  await page.browserContext().setCookie(cookie('auth_token', 'new'));
  await browser.migrateLogins();
  const values = async () =>
    Object.fromEntries((await page.browserContext().cookies()).map(({ name, value }) => [name, value]));
  expect(await values()).toEqual({ auth_token: 'new', twid: 'u=1' });
  expect(app.sites.requests).toEqual([]);

  const [twid] = (await page.browserContext().cookies()).filter(({ name }) => name === 'twid');
  // The older profile still holds twid, so a second copying would bring it back. That it stays
  // away proves that the copying happens once, and that a login the user removed remains removed.
  await page.browserContext().deleteCookie(twid);
  await browser.migrateLogins();
  expect(await values()).toEqual({ auth_token: 'new' });
  await browser.shutDown();
});

test('in legacy mode agents work in tabs of the desktop Chrome, and nothing is shown in the window', async () => {
  vi.stubEnv('TARVO_LEGACY_BROWSER', '1');
  vi.stubEnv('TARVO_BROWSER', '/nowhere/chrome');
  const ask = (browser: AgentBrowser, agentId: string) =>
    browser.handlers['check-agent-login']?.(agentId, { via: 'mcp-api' });
  const without = app.start();
  await expect(without.ensureBrowserRunning()).rejects.toThrow(
    'Google Chrome not found. Please install Chrome.',
  );
  expect(await ask(without, 'agent-twitter-reply')).toEqual({
    ok: false,
    error: 'Google Chrome not found. Please install Chrome.',
  });

  vi.stubEnv('TARVO_BROWSER', '');
  const desktop: Desktop = await startDesktop();
  vi.stubEnv('DISPLAY', desktop.display);
  const browser = app.start();
  const page = await browser.getAgentPage();
  try {
    // With the desktop Chrome there is no separate view to prove or rebuild, so the very same page
    // object has to come back.
    expect(await browser.getPaintingAgentPage()).toBe(page);
    const tab = await (await browser.launchOrConnectBrowser()).newPage();
    await tab.goto('data:text/html,<title>tab</title>');
    await tab.close();
    const refused = { ok: false, legacy: true };
    expect(await browser.handlers['set-browser-bounds']?.(BOUNDS, { via: 'app' })).toEqual(refused);
    expect(await browser.handlers['set-trial-browser']?.(true, { via: 'app' })).toEqual(refused);
    expect(await ask(browser, 'agent-twitter-reply')).toMatchObject({ ok: true, loggedIn: false });
    // The list is exact: the tab opened above and whatever the login check used must be gone, with
    // the agent page alone remaining.
    expect(await page.browser().pages()).toEqual([page]);
  } finally {
    // Chrome draws on this desktop, so it is closed first, and in a finally block so that a failed
    // expectation leaves neither running.
    await page.browser().close();
    await desktop.close();
  }
});

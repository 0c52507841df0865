// What can go wrong with a page or with the whole browser. The next use must work, and logins must be kept.

import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import type { Site } from '../doubles/sites.ts';
import { type Application, openApplication } from './harness.ts';

/**
 * Every answer sets the login cookie, and Max-Age makes it a persistent cookie rather than one
 * that lasts for a browser session.
 */
const site: Site = ({ url }) => ({
  headers: { 'set-cookie': 'auth_token=abc; Domain=.x.com; Path=/; Max-Age=9999; Secure; HttpOnly' },
  body: `<h1>${url.pathname}</h1>`,
});

let app: Application;
let browser: AgentBrowser;
beforeAll(async () => {
  app = await openApplication({ 'x.com': site }, ['twitter-reply']);
  browser = app.start();
  await (await browser.getAgentPage()).goto('https://x.com/home');
});
afterAll(async () => {
  await browser?.shutDown();
  await app?.close();
});

/**
 * Chromium's SingletonLock is a symbolic link whose target ends in the process id. Host names may
 * contain hyphens too, so the last part is taken: "my-host-4321" gives 4321. SIGKILL leaves the
 * browser no chance to tidy up.
 */
const killProcess = () => {
  const owner = readlinkSync(join(app.userDataDir, 'tarvo-browser', 'SingletonLock'));
  process.kill(Number(owner.split('-').at(-1)), 'SIGKILL');
};
const isLoggedIn = async () => {
  const page = await browser.getAgentPage();
  return !(await browser.missingLogin({ platform: 'twitter-reply' }, page, 'agent-run'));
};

test.each([
  [
    'its renderer crashed',
    async (page) => {
      // The listener is in place before the load starts, because the crash may be reported before
      // goto settles. Its rejection is expected and ignored.
      const crashed = new Promise((resolve) => page.once('error', resolve));
      await page.goto('chrome://crash').catch(() => {});
      await crashed;
    },
  ],
  [
    'its scripts run for ever',
    async (page) => {
      // Both views are blocked. The endless evaluate is not awaited, and its catch absorbs the
      // error that comes once the page is gone.
      for (const hanging of [page, await browser.showUserView()]) {
        hanging.evaluate('for (;;);').catch(() => {});
      }
    },
  ],
  [
    'it asks before it is closed',
    (page) => page.evaluate(() => addEventListener('beforeunload', (event) => event.preventDefault())),
  ],
  ['the connection was cut', () => browser.forgetConnection()],
  ['the browser was killed', killProcess],
] satisfies [string, (page: Awaited<ReturnType<AgentBrowser['getAgentPage']>>) => unknown][])(
  'the agent page works again after %s',
  async (_fault, breakIt) => {
    // The page is fetched anew for each fault, since the fault before may have led to a different
    // one.
    const before = await browser.getAgentPage();
    await before.goto('https://x.com/home');
    await breakIt(before);
    // Both views are asked for at the same time, so recovery has to cope with two callers at once.
    const [userPage, page] = await Promise.all([browser.showUserView(), browser.getPaintingAgentPage()]);
    expect((await userPage.goto('https://x.com/link'))?.ok(), "the user's own view").toBe(true);
    expect((await page.goto('https://x.com/next'))?.ok()).toBe(true);
    expect(await page.$eval('h1', (title) => title.textContent)).toBe('/next');
    expect(await isLoggedIn()).toBe(true);
  },
);

import { afterEach, expect, test, vi } from 'vitest';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import { xLogin } from '../doubles/x-login.ts';
import { type Application, BOUNDS, openApplication } from './harness.ts';

let app: Application;
let browser: AgentBrowser;
afterEach(async () => {
  await browser?.shutDown();
  await app?.close();
});

test('a login in the window holds for every agent of the platform, after a rebuild and after a restart', async () => {
  app = await openApplication({ 'x.com': xLogin }, ['twitter-reply', 'github-twitter', 'reddit-reply']);
  browser = app.start();
  await browser.handlers['set-browser-bounds']?.(BOUNDS, { via: 'app' });
  const answer = browser.handlers['open-browser-for-login']?.(undefined, { via: 'app' });

  await vi.waitFor(
    () => expect(app.events).toContainEqual(['browser-meta', { url: 'https://x.com/i/flow/login' }]),
    10_000,
  );
  await app.windowPage.mouse.click(150, 130);
  await app.windowPage.keyboard.type('ada');
  await app.windowPage.keyboard.press('Tab');
  await app.windowPage.keyboard.type('secret');
  await app.windowPage.keyboard.press('Enter');

  expect(await answer).toEqual({ ok: true, error: null });
  const states = () => app.store.loadAgents().map(({ platform, loggedIn }) => [platform, loggedIn]);
  const onX = [
    ['twitter-reply', true],
    ['github-twitter', true],
    ['reddit-reply', undefined],
  ];
  expect(states()).toEqual(onX);

  const check = async () => {
    app.store.saveAgents(app.store.loadAgents().map((agent) => ({ ...agent, loggedIn: undefined })));
    await browser.handlers['check-agent-login']?.('agent-github-twitter', { via: 'mcp-api' });
    return states();
  };
  await browser.recycleView('stalled');
  expect(await check()).toEqual(onX);

  await browser.shutDown();
  browser = app.start();
  expect(await check()).toEqual(onX);
  const { page } = await browser.newHiddenPage();
  await page.goto('https://x.com/home');
  expect(await page.$eval('h1', (title) => title.textContent)).toBe('Home of Ada');
});

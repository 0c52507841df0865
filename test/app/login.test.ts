/*
 * Logs in to X in the application's window and checks that the two X agents count as logged in
 * while the Reddit agent does not. A second start with the same user data then has to be logged in
 * without a new login, which the cookie of the last request shows.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { Agent } from '../../src/shared/shared.ts';
import { serveSites } from '../doubles/sites.ts';
import { logInToX, xLogin } from '../doubles/x-login.ts';
import { type Application, startApplication, temporaryUserData } from './application.ts';

test('a login inside the window is valid for all agents of the platform, and permanent', async () => {
  const sites = await serveSites({ 'x.com': xLogin });
  onTestFinished(() => sites.close());
  const agents = ['twitter-reply', 'github-twitter', 'reddit-reply'].map((platform) => ({
    id: `agent-${platform}`,
    platform,
    onboardingComplete: true,
  }));
  const userDataDir = temporaryUserData({
    'config.json': { version: 2, agents },
    'flags.json': { hasSeenIntro: true },
  });
  const start = () => startApplication({ userDataDir, env: { TARVO_BROWSER_ARGS: sites.browserArgs } });
  const logins = async (app: Application) =>
    (await app.ask('getAgents')).map(({ platform, loggedIn }: Agent) => [platform, loggedIn]);

  const app = await start();
  await app.signIn();
  // Not awaited yet, because the answer is expected after the login that the next line performs in
  // the window. Awaiting it here could block the test.
  const login = app.ask('openBrowserForLogin');
  await logInToX(sites, app.page);
  expect(await login).toEqual({ ok: true, error: null });
  expect(await logins(app)).toEqual([
    ['twitter-reply', true],
    ['github-twitter', true],
    ['reddit-reply', undefined],
  ]);
  await app.end();

  const again = await start();
  await again.signIn();
  expect(await again.ask('openBrowserForLogin')).toEqual({ ok: true, error: null });
  expect(sites.requests.at(-1)?.cookies).toMatchObject({ auth_token: 'abc' });
});

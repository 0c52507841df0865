import type { Page } from 'puppeteer-core';
import { expect } from 'vitest';
import type { Site, SiteAnswer, Sites } from './sites.ts';

/** A session with which the stand-in shows its login page also to whoever is logged in. */
export const STAYS = 'stays';

/**
 * A stand-in for the login of X: a form, a permanent cookie that scripts cannot read, and another page
 * afterwards. It reports when the form has been drawn, since a browser drops what is typed before that.
 */
export const xLogin: Site = ({ url, form, method, cookies }): SiteAnswer => {
  if (url.pathname === '/i/flow/login' && method === 'POST' && form.get('password') === 'secret') {
    const cookie = 'auth_token=abc; Domain=.x.com; Path=/; Max-Age=9999; Secure; HttpOnly';
    return toHome({ 'set-cookie': cookie });
  }
  // Whoever is logged in is led away from the login page.
  const isLedAway = cookies.auth_token !== undefined && cookies.auth_token !== STAYS;
  if (url.pathname === '/i/flow/login' && isLedAway) return toHome();
  if (url.pathname === '/home' && cookies.auth_token)
    return '<h1>Home of Ada</h1><a href="/ada" data-testid="AppTabBar_Profile_Link">Profile</a>';
  if (url.pathname === '/home') return '<h1>Home of nobody</h1>';
  return `<form method="post" style="position:absolute;left:20px;top:20px">
    <input name="user" autofocus><input name="password" type="password"><button>Log in</button></form>
    <script>requestAnimationFrame(() => requestAnimationFrame(() => fetch('/form-is-there')))</script>`;
};

const toHome = (headers: Record<string, string> = {}) => ({
  status: 303,
  headers: { location: '/home', ...headers },
});

/** Logs in like a person who sees the form in the window, and starts typing. */
export async function logInToX(sites: Sites, page: Page): Promise<void> {
  await expect.poll(() => sites.requests.some(({ url }) => url.pathname === '/form-is-there')).toBe(true);
  // The view covers the page, and has its own element next to the rest of the page.
  await page.waitForFunction(() => document.activeElement?.matches(':root > div'));
  await page.keyboard.type('ada');
  await page.keyboard.press('Tab');
  await page.keyboard.type('secret');
  await page.keyboard.press('Enter');
}

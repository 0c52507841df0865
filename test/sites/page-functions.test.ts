// How code runs inside a page, and how the pages of each platform show a login.

import type { Browser, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { LoginPlatform } from '../../src/browser/browser.ts';
import { unlessMistaken } from '../../src/sites/page-functions.ts';
import { actOnPage, type Dom, findElement, platformLogins, readPage } from '../../src/sites/sites.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';

let browser: Browser;
let page: Page;
// All tests share this one page. Each sets its own content before it reads, so nothing may rely on
// what an earlier test left there.
beforeAll(async () => {
  browser = await launchTestBrowser();
  [page] = await browser.pages();
});
afterAll(async () => {
  // browser is still undefined if the launch failed; the question mark keeps that first error from
  // being followed by a second one.
  await browser?.close();
});

/**
 * The button lies two shadow roots deep, between paragraphs of the ordinary page. A plain
 * querySelector on the document does not reach it.
 */
const SHADOWS = `<main><p class="x">first</p><outer-part></outer-part><p class="x" style="display:none">hidden</p>
  <p class="x">last  <b>words</b></p></main>
  <script>
    const outer = document.querySelector('outer-part').attachShadow({ mode: 'open' });
    outer.innerHTML = '<div><inner-part></inner-part></div>';
    outer.querySelector('inner-part').attachShadow({ mode: 'open' }).innerHTML = '<button class="x" aria-label="Deep">!</button>';
  </script>`;

test('a reader finds elements in shadow roots, in the order of the page, and returns plain data', async () => {
  await page.setContent(SHADOWS);
  // The reader runs inside the page, so the selector and the options are handed over as arguments
  // instead of being taken from the surrounding code.
  const read = await readPage(
    page,
    (dom, selector: string, options: { visible?: boolean }) =>
      dom
        .findAll(selector)
        .filter((element) => !options.visible || dom.isVisible(element))
        .map((element) => dom.labelOf(element)),
    '.x',
    { visible: true },
  );
  // Four elements match .x: first, the button, hidden and last. The hidden one is filtered out,
  // the button is named by its aria-label instead of its "!", and the spaces and the tag in "last
  // <b>words</b>" shrink to "last words".
  expect(read).toEqual(['first', 'Deep', 'last words']);
  // The second argument of find limits the search to what lies within that element, including its
  // nested shadow roots.
  const button = await findElement(page, (dom) => dom.find('button', dom.find('outer-part') ?? undefined));
  expect(await button?.evaluate((element) => element.textContent)).toBe('!');
  expect(await findElement(page, (dom, selector: string) => dom.find(selector), '.nothing')).toBeNull();
});

// A known word proves yes in either language. Kommentieren is a clear no on an English page, but
// unknown on a German one, where the right word is not known. The language en_GB, written with an
// underscore, must still count as English.
test.each([
  ['en_GB', ['yes', 'yes', 'no', 'no']],
  ['de', ['yes', 'yes', 'unknown', 'unknown']],
])('in the language %s, words that are not known prove only what they can', async (language, answers) => {
  await page.setContent(`<html lang="${language}"><button aria-label="Comment"><svg></svg></button>
    <button>Comment</button><button>Kommentieren</button><div contenteditable>Comment</div>`);
  const read = (dom: Dom) =>
    dom.findAll('button, div').map((control) => dom.says(control, 'linkedin.comment'));
  expect(await readPage(page, read)).toEqual(answers);
});

test('a mistake in a page function is told, and does not pass for an empty page', async () => {
  // Keeps the expected errors out of the test output and records them for the comparison below.
  const lines = vi.spyOn(console, 'error').mockReturnValue();
  // unlessMistaken([]) turns a failure into the empty list, unless the page function itself is at
  // fault; then it throws.
  const read = (reader: () => unknown[]) => readPage(page, reader).catch(unlessMistaken([]));
  // As text in the page, the function does not know the constant.
  const KNOWN = ['a'];
  await expect(read(() => KNOWN)).rejects.toThrow('KNOWN is not defined');
  await expect(read(() => (null as unknown as { posts: [] }).posts)).rejects.toThrow('A mistake in Tarvo AI');
  // Each mistake is logged once, with enough of the reader's source or the error to find the
  // function.
  expect(lines.mock.calls.map(([line]) => line)).toEqual([
    expect.stringContaining('() => KNOWN'),
    expect.stringContaining('posts'),
  ]);
  // A page that was closed is no mistake in the code, so here the fallback is returned and nothing
  // is thrown.
  const lost = await browser.newPage();
  await lost.close();
  expect(await readPage(lost, () => ['a']).catch(unlessMistaken([]))).toEqual([]);
});

test('an action that scrolls counts as a page load, and another one does not', async () => {
  await page.setContent(`${SHADOWS}<div style="height:5000px"></div>`);
  const relationshipCharge = vi.fn();
  // Replaces relationshipCharge alone and passes everything else to the real page. Methods are
  // bound to the target because private fields of a class cannot be reached through a proxy.
  const counted = new Proxy(page, {
    get(target, name) {
      if (name === 'relationshipCharge') return relationshipCharge;
      const member = Reflect.get(target, name, target);
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
  const press = { run: (dom: Dom) => dom.find('.x')?.click() };
  // The scrolls flag is what sets this action apart from press. The tall element added above gives
  // the page room to move by 300.
  const scroll = {
    scrolls: true,
    run(_dom: Dom, by: number) {
      scrollBy(0, by);
      return scrollY;
    },
  };
  await actOnPage(counted, press);
  expect(relationshipCharge).not.toHaveBeenCalled();
  // The 300 also shows that the argument reaches the page and that the result of run comes back.
  expect(await actOnPage(counted, scroll, 300)).toBe(300);
  expect(relationshipCharge).toHaveBeenCalledOnce();
});

// Each row holds a page with a login and one without. The second often keeps a misleading sign: a
// hidden profile link, a link titled Profile inside the main content, a feed beside a password
// field, or a Create icon beside a Log in button.
test.each<[LoginPlatform, string, string]>([
  [
    'twitter',
    '<a data-testid="AppTabBar_Profile_Link" href="/ada">Profile</a>',
    '<a data-testid="AppTabBar_Profile_Link" href="/ada" style="display:none">Profile</a>',
  ],
  [
    'instagram',
    `<a href="https://www.instagram.com/ada/"><img alt="ada's profile picture" width="9" height="9">Profile</a>`,
    `<main><a href="https://www.instagram.com/ada/" title="Profile">Ada</a></main>
      <a href="https://www.instagram.com/help/profile/" title="Profile">Help</a>`,
  ],
  ['facebook', '<div role="feed"></div>', '<div role="feed"></div><input type="password">'],
  ['linkedin', '<button>Start a post</button>', '<a href="/login">Sign in to start a post</a>'],
  [
    'threads',
    '<svg aria-label="Create"></svg>',
    '<svg aria-label="Create"></svg><div role="button">Log in</div>',
  ],
  ['reddit', '<button aria-label="Expand user menu">.</button>', '<a href="/login">Log In</a>'],
])("on %s a login is recognised by the site's own elements", async (platform, loggedIn, loggedOut) => {
  const { isLoggedInPage } = platformLogins[platform];
  await page.setContent(loggedIn);
  expect(await isLoggedInPage(page)).toBe(true);
  await page.setContent(loggedOut);
  expect(await isLoggedInPage(page)).toBe(false);
});

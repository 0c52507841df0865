// On a screen with a window manager: the browser in the background must not cover the user's windows or take
// the focus, and must come to the front when asked to.

import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { BackgroundBrowser, View, ViewScreen } from '../../src/platform/platform.ts';
import { type Desktop, startDesktop } from '../doubles/desktop.ts';
import { openWindowAndView, type WindowAndView } from './shown-view.ts';

const AREA = { x: 100, y: 100, width: 800, height: 500 };

let desktop: Desktop;
let opened: WindowAndView;
let browser: BackgroundBrowser;
let windowPage: Page;
let screen: ViewScreen;
let view: View;
/**
 * Called through an arrow function in the options, so a test can put in its own function long
 * after the view was opened.
 */
let lost = () => {};
beforeAll(async () => {
  desktop = await startDesktop();
  vi.stubEnv('DISPLAY', desktop.display);
  vi.stubEnv('TARVO_HEADLESS', '');
  opened = await openWindowAndView(
    '<title>The application</title><input id="field" autofocus>',
    { lasting: true, popups: 'here', onLost: () => lost() },
    { headless: false, defaultViewport: null, args: ['--app=data:text/html,'] },
  );
  ({ browser, windowPage, screen, view } = opened);
});
afterAll(async () => {
  // If `beforeAll` fails halfway, `opened` is still undefined, and the desktop must be closed all
  // the same.
  await opened?.close();
  await desktop?.close();
});

const typed = () => windowPage.$eval('#field', (field) => (field as HTMLInputElement).value);
const press = async (keys: string) => {
  for (const key of keys) await desktop.press(key);
};
/**
 * Types until the text arrives. When a page opens a window, that has the focus for a moment, until it is
 * closed.
 */
const typeUntilSeen = (key: string) =>
  expect
    .poll(async () => {
      await press(key);
      return typed();
    })
    .toContain(key);
/** Types until the text arrives. After that, the window with the view has the focus. */
const typeIntoView = async () => {
  await view.page.setContent('<input id="name" autofocus style="width:300px;height:60px">');
  await view.page.focus('#name');
  // Every look types another `x`, because the first ones may come before the window has the focus.
  // The field can end up with several, so the check asks only whether one is there.
  await expect.poll(() => press('x').then(typedIntoView)).toContain('x');
};
const typedIntoView = () => view.page.$eval('#name', (field) => (field as HTMLInputElement).value);
const windowState = async () => {
  const session = await view.page.createCDPSession();
  const { bounds } = await session.send('Browser.getWindowForTarget');
  await session.detach();
  return bounds.windowState;
};

test('whatever pages do, the user can go on typing in the window', async () => {
  await windowPage.focus('#field');
  // The user's window must have the focus before the view does anything, or the test could not
  // tell whether it was taken away.
  await expect.poll(() => windowPage.evaluate(() => document.hasFocus())).toBe(true);
  const { page } = view;
  await using site = createServer((_request, response) => response.end()).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/opened`;
  await page.setContent(`<a href="${address}" target="_blank">new window</a><textarea></textarea>`);
  // Goes to the page through the browser's protocol and not through the desktop's keyboard. None
  // of it may turn up in the user's field, which the pattern at the end would show.
  await page.type('textarea', 'by the agent');
  await press('a');
  await page.bringToFront();
  await browser.openView({ popups: 'refuse' });
  await press('b');

  // Both facts are read in one go, so the poll ends only when the window is minimised and the user
  // has the focus at the same time.
  const atRest = async () => [await windowState(), await windowPage.evaluate(() => document.hasFocus())];
  await page.click('a');
  // The view was opened with `popups: 'here'`, so a link meant for a new window has to load in the
  // same page.
  await expect.poll(() => page.url()).toBe(address);
  await expect.poll(atRest).toEqual(['minimized', true]);
  await typeUntilSeen('c');
  // The page now objects to being left. The `goto` that follows must get through without anybody
  // answering a question.
  await page.evaluate(() => addEventListener('beforeunload', (event) => event.preventDefault()));
  await page.goto('data:text/html,<title>next</title>');
  await expect.poll(atRest).toEqual(['minimized', true]);
  await typeUntilSeen('d');
  // `a` and `b` were typed once and must both have arrived, while `c` and `d` were repeated until
  // seen. `abccd` passes, `acd` does not.
  expect(await typed()).toMatch(/^abc+d+$/);
});

test('a page that calls print is not blocked', async () => {
  // The timer lets this call return before `print` runs. If printing blocked the page, the next
  // call would be the one that hangs.
  await view.page.evaluate('setTimeout(print)');
  expect(await view.page.evaluate('new Promise((resolve) => setTimeout(resolve, 0, "next"))')).toBe('next');
});

test('the real browser window can be shown and hidden again, with what was typed there', async () => {
  const size = await windowPage.evaluate(() => ({ vw: innerWidth, vh: innerHeight }));
  expect(await screen.show(view, { ...AREA, ...size })).toBe(true);
  // A point near the lower right corner of the area: 100 + 800 - 60 = 840 and 100 + 500 - 14 =
  // 586.
  const toWindow = [AREA.x + AREA.width - 60, AREA.y + AREA.height - 14] as const;
  await windowPage.mouse.click(...toWindow);
  await expect.poll(windowState).toBe('normal');
  await expect.poll(() => view.page.evaluate(() => innerWidth)).not.toBe(AREA.width);
  await typeIntoView();

  // The middle of the area, slightly lower: 100 + 400 = 500 and 100 + 250 + 8 = 358.
  const back = [AREA.x + AREA.width / 2, AREA.y + AREA.height / 2 + 8] as const;
  // Clicks until it works, since the button appears a moment after the window.
  await expect
    .poll(async () => {
      await windowPage.mouse.click(...back);
      return windowState();
    })
    .toBe('minimized');
  // Once hidden, the view must be back at the 800 pixels of the area, having had the width of the
  // real window in between.
  await expect.poll(() => view.page.evaluate(() => innerWidth)).toBe(AREA.width);
  expect(await typedIntoView()).toContain('x');
});

test('closing the browser window closes the view, and the next view works', async () => {
  const gone = new Promise<void>((resolve) => {
    lost = resolve;
  });
  await browser.bringToFront(view);
  // Text that arrives in the view proves that its window has the focus. Without that, Alt+F4 could
  // close the user's window instead.
  await typeIntoView();
  await desktop.press('Alt_L', 'F4');
  await gone;
  const next = await browser.openView({ popups: 'here' });
  // The new view must start with a width of its own, 1280, and not with the 800 of the area where
  // the closed one was shown.
  expect(await next.page.evaluate(() => [document.hasFocus(), innerWidth])).toEqual([true, 1280]);
});

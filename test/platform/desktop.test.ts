/*
 * Drives a visible browser window on a desktop started for these tests, with key presses and
 * clicks that take the same way as a user's, and reads the outcome from the page and from the
 * browser's window bounds. The desktop must run and DISPLAY must name it before the window opens.
 * All tests share that window: each begins with a freshly loaded page, but size and zoom carry
 * over, so a test that zooms has to undo it. The test that closes the window puts the reopened one
 * into the shared variable for those after it.
 */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type AppWindow, findBrowser, rootSwitches } from '../../src/platform/platform.ts';
import { type Desktop, startDesktop } from '../doubles/desktop.ts';
import { temporaryFolder } from '../outreach/temporary.ts';
import { openTestWindow, type TestWindow } from './open-window.ts';

/**
 * The first link covers the page from 0 to 300 pixels, the second from 400 to 700. A click at a
 * height of 350 therefore hits neither. `seen` is a global of the page, so the tests can read and
 * empty it from outside.
 */
const PAGE = `<title>Page</title>
  <style>a { position: fixed; inset: 0 0 auto; height: 300px } #blank { top: 400px }</style>
  <a href="other.html">here</a><a id="blank" href="other.html" target="_blank">there</a>
  <script>
    seen = [];
    for (const type of ['keydown', 'mousedown']) addEventListener(type, (event) => seen.push(event.key ?? type));
  </script>`;

let desktop: Desktop;
let testWindow: TestWindow;
let window: AppWindow;

beforeAll(async () => {
  desktop = await startDesktop();
  vi.stubEnv('DISPLAY', desktop.display);
  testWindow = await openTestWindow({ 'page.html': PAGE, 'other.html': '' }, { headless: false });
  window = testWindow.window;
});
beforeEach(async () => {
  await window.load('page.html');
});
afterAll(async () => {
  await testWindow.remove();
  await desktop.close();
  vi.unstubAllEnvs();
});

const bounds = async ({ client }: AppWindow) => (await client.send('Browser.getWindowForTarget')).bounds;

async function setBounds(bounds: object): Promise<void> {
  const { windowId } = await window.client.send('Browser.getWindowForTarget');
  await window.client.send('Browser.setWindowBounds', { windowId, bounds });
}

/** Sends real input, and waits until the page has received it. */
async function until(event: string, act: Promise<void>): Promise<void> {
  await act;
  // `splice(0)` empties the list with every look, so an event counts for one step only and cannot
  // satisfy the next one.
  await expect.poll(() => window.page.evaluate('seen.splice(0)')).toContain(event);
}

/** The position on the screen of a point in the page. */
async function at(x: number, y: number): Promise<[number, number]> {
  // Takes the whole difference between outer and inner size as lying to the left of the page and
  // above it. With `screenY` 20, an outer height of 900 and an inner height of 870, the point at
  // 100 is at 20 + 30 + 100 = 150 on the screen.
  const place = '[screenX + outerWidth - innerWidth, screenY + outerHeight - innerHeight]';
  const [left, top] = (await window.page.evaluate(place)) as [number, number];
  return [left + x, top + y];
}

test('no key and no click leaves the page or opens another window', async () => {
  const targets: string[] = [];
  // Listens before the first key, so that even a window that closes again at once leaves a trace
  // in the list.
  window.page.browser().on('targetcreated', (target) => targets.push(`${target.type()} ${target.url()}`));
  // This global lives only as long as the document. After a reload or a navigation it would be
  // gone, and the last check would fail even if the title were the same.
  await window.page.evaluate('stays = true');

  await expect
    .poll(async () => {
      await desktop.click(...(await at(500, 350))); // has no effect until the window is there
      return window.page.evaluate('seen');
    })
    .toContain('mousedown');
  const keys = [
    ['F1', 'F3', 'F5', 'F12'].map((key) => [key]),
    [...'dfhjlnoprstuw'].map((key) => ['Control_L', key]),
    [...'bint'].map((key) => ['Control_L', 'Shift_L', key]),
    [
      ['Alt_L', 'Left'],
      ['Alt_L', 'Home'],
      ['Shift_L', 'Escape'],
    ],
  ].flat();
  // The desktop and the page name some keys differently: `Left` arrives as `ArrowLeft`, and `b`
  // pressed with Shift arrives as `B`. The name must be the page's, or `until` would wait for an
  // event that never comes.
  const names: Record<string, string> = { Left: 'ArrowLeft' };
  for (const chord of keys) {
    const key = chord.at(-1) ?? '';
    const name = names[key] ?? (chord.includes('Shift_L') && key.length === 1 ? key.toUpperCase() : key);
    await until(name, desktop.press(...chord));
  }

  // A height of 100 lies in the plain link and 500 in the one with `target="_blank"`. Waiting for
  // `mousedown` proves that the click reached the page and was not merely lost.
  for (const y of [100, 500]) {
    for (const button of [1, 2]) await until('mousedown', desktop.click(...(await at(200, y)), button));
  }
  // Browsers open a link in a new tab or window when it is clicked with one of these keys held.
  for (const key of ['Control_L', 'Shift_L']) {
    await desktop.hold(key, async () => until('mousedown', desktop.click(...(await at(200, 100)))));
  }
  await desktop.click(...(await at(500, 350)), 8); // the mouse's "back" button

  // The browser handles keys in order. Once it has reacted to this one, it has handled all others.
  for (const windowState of ['fullscreen', 'normal']) {
    await desktop.press('F11');
    await expect.poll(() => bounds(window)).toMatchObject({ windowState });
  }
  expect(targets).toEqual([]);
  expect(await window.page.evaluate('stays && document.title')).toBe('Page');
});

test('zooming and resizing are reported once they are finished', async () => {
  for (const change of [
    () => desktop.press('Control_L', '='),
    () => setBounds({ width: 1000, height: 800 }),
  ]) {
    // Registered before the change, so that a quick report is not missed.
    const resized = new Promise<void>((resolve) => window.onResized(resolve));
    await change();
    await resized;
  }
  // The browser remembers the zoom of a site, so loading the page again would not reset it for the
  // next test.
  await desktop.press('Control_L', '0');
});

test('the window cannot stay smaller than its minimum size', async () => {
  await setBounds({ width: 500, height: 400 });
  await expect.poll(() => bounds(window)).toMatchObject({ width: 860, height: 720 });
});

test('a zoomed window that was too small keeps room for its title bar', async () => {
  await desktop.press('Control_L', '=');
  // Asks for the very top of the screen and for less than the minimum. The window must grow to 860
  // by 720 although the page is zoomed, and also move down to 20.
  await setBounds({ top: 0, width: 500, height: 400 });
  await expect.poll(() => bounds(window)).toMatchObject({ top: 20, width: 860, height: 720 });
  await desktop.press('Control_L', '0');
});

test('a minimised window is restored when it gets the focus', async () => {
  await setBounds({ windowState: 'minimized' });
  const hasFocus = () => window.page.evaluate(() => document.hasFocus());
  // Waits until the focus is really gone. Otherwise the check after `focus()` could pass with the
  // state from before.
  await expect.poll(hasFocus).toBe(false);
  await window.focus();
  await expect.poll(hasFocus).toBe(true);
  await expect.poll(() => bounds(window)).toMatchObject({ windowState: 'normal' });
});

test('the next start opens the window at its last position', async () => {
  const place = { left: 120, top: 90, width: 900, height: 750 };
  // Reads the file anew with every look. While it is missing or only half written, reading or
  // parsing throws, and the poll tries again.
  const written = (place: object) =>
    expect
      .poll(() => JSON.parse(readFileSync(join(testWindow.folder, 'profile/window-place.json'), 'utf8')))
      .toMatchObject(place);
  await setBounds(place);
  await written(place);
  await setBounds({ windowState: 'maximized' });
  // The bounds from before must stay in the file next to `maximized`. The end of this test needs
  // them, when the window leaves that state and has to return to 900 by 750 at 120, 90.
  await written({ ...place, maximized: true });
  const closed = new Promise<boolean>((resolve) => window.onClosed(resolve));
  await window.page.close(); // like the close button
  await closed;
  expect(window.isOpen()).toBe(false);

  // Opens with the same profile folder, where the place was written. The shared variable must
  // change too, since `beforeEach` loads the page in whatever window it holds.
  window = await testWindow.again();
  await window.load('page.html');
  await expect.poll(() => bounds(window)).toMatchObject({ windowState: 'maximized' });
  await setBounds({ windowState: 'normal' });
  await expect.poll(() => bounds(window)).toMatchObject(place);
});

// macOS does this with links from other programs.
test("a link that reaches the window is opened in the user's own browser", async () => {
  const folder = temporaryFolder();
  const opened = join(folder, 'opened');
  writeFileSync(join(folder, 'browser'), `#!/bin/sh\necho "$1" > ${opened}`, { mode: 0o755 });
  vi.stubEnv('BROWSER', join(folder, 'browser'));
  const profile = join(testWindow.folder, 'profile');
  const address = 'https://shop.example/news';
  // A browser started with a profile that is already in use hands its address to the running one
  // and ends. That is how the link reaches the window here.
  spawn(findBrowser(), [...rootSwitches(), `--user-data-dir=${profile}`, address], { stdio: 'ignore' });
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8')).toBe(`${address}\n`);
  // The link must not leave a tab behind next to the application's page.
  expect(await window.page.browser().pages()).toHaveLength(1);
});

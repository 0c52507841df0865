// A page of the background browser, used through the window that shows it.

import type { Dialog, Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { capturePage, serveLoopback, type View, type ViewScreen } from '../../src/platform/platform.ts';
import { colorAt } from './color-at.ts';
import { openWindowAndView, type WindowAndView } from './shown-view.ts';

/**
 * The area is cut at vw: with x 1000 and width 900, only 1500 - 1000 = 500 pixels remain, which
 * the first test expects as innerWidth.
 */
const AREA = { x: 200, y: 100, width: 800, height: 600, vw: 1500, vh: 1000 };
/**
 * Everything sits at fixed coordinates, because the tests click by position. The body is taller
 * than the view so that it can scroll. The scripts leave their results in the globals `answer` and
 * `seen`, which the tests read back, and loading this content again empties `seen`.
 */
const PAGE = `<body style="margin:0;background:rgb(0,128,0);height:3000px"><style>body > * { position: absolute }</style>
  <input id="name" style="left:20px;top:20px;width:200px;height:20px">
  <select id="color" style="left:20px;top:60px;width:100px;height:20px">
    <option>red<option disabled>green<option>blue<option>black</select>
  <a id="link" href="#there" style="left:20px;top:100px;cursor:url(http://127.0.0.1:9/a.png),pointer">a link</a>
  <p id="words" style="left:20px;top:140px;margin:0;font:20px monospace">some words here</p>
  <button id="ask" style="left:20px;top:200px" onclick="answer = prompt('Your name?', 'Ada')">ask</button>
  <script>
    seen = [];
    for (const type of ['input', 'change', 'dblclick', 'contextmenu'])
      addEventListener(type, (event) => seen.push(type + ' ' + event.target.id));
  </script>`;

/**
 * Colours are compared in coarse steps: a channel of 128 reads as 4 and one of 255 as 8, about the
 * value divided by 32 and rounded.
 */
const GREEN = [0, 4, 0];
const BLACK = [0, 0, 0];
const RING = [4, 4, 8];

const onMissing = vi.fn();
let opened: WindowAndView;
let windowPage: Page;
let screen: ViewScreen;
let view: View;
beforeAll(async () => {
  vi.stubEnv('TARVO_HEADLESS', '1');
  const page = '<body style="background:black"><input id="field">';
  // The callback reads `screen` and `view` only when a dialog opens. Both are assigned after
  // openWindowAndView returns, so no dialog may appear before that.
  const onDialog = (dialog: Dialog) => void screen.ask(view, dialog);
  opened = await openWindowAndView(page, { popups: 'here', onDialog }, {}, { onMissing });
  ({ windowPage, screen, view } = opened);
});
afterAll(async () => {
  // If opening failed in beforeAll, `opened` is still undefined and there is nothing to close.
  await opened?.close();
});
// Every test shares one view, so its content, scroll position and area are restored here. The
// picture arrives with a delay, so the last step waits until the green background is visible in
// the window; otherwise a test could sample the picture of the previous one.
beforeEach(async () => {
  await view.page.setContent(PAGE);
  await inView('scrollTo(0, 0)');
  expect(await screen.show(view, AREA)).toBe(true);
  await expect.poll(() => color(AREA.x + 400, AREA.y + 300)).toEqual(GREEN);
});

/**
 * Takes coordinates relative to the view and clicks in the window's page, so input takes the same
 * way as a user's. `inView` goes straight to the shown page instead, which makes it suitable for
 * checking what arrived.
 */
const clickAt = (x: number, y: number, options = {}) =>
  windowPage.mouse.click(AREA.x + x, AREA.y + y, options);
const inView = (expression: string) => view.page.evaluate(expression);
const color = (x: number, y: number) => colorAt(windowPage, x, y);

/** The whole page of the window, including parts that its own scripts cannot reach. */
const windowNodes = async () => {
  const session = await windowPage.createCDPSession();
  await session.send('DOM.enable');
  const { nodes } = await session.send('DOM.getFlattenedDocument', { depth: -1, pierce: true });
  await session.detach();
  return nodes;
};
/**
 * The protocol lists attributes as alternating names and values. Joined by spaces, a width of 900
 * becomes "width 900", and the style text can be searched for the cursor.
 */
const canvas = async () => {
  const nodes = await windowNodes();
  return nodes.find(({ localName }) => localName === 'canvas')?.attributes?.join(' ');
};

test('the view fills exactly its area, and follows it', async () => {
  expect(await color(AREA.x - 2, AREA.y + 300)).toEqual(BLACK);
  expect(await color(AREA.x + AREA.width + 1, AREA.y + 300)).toEqual(BLACK);
  await expect.poll(() => inView('[innerWidth, innerHeight]')).toEqual([800, 600]);

  await screen.show(view, { ...AREA, width: 900 });
  await expect.poll(canvas, { message: 'the pictures grow, too, and stay sharp' }).toContain('width 900');

  await screen.show(view, { ...AREA, x: 1000, width: 900 });
  await expect.poll(() => inView('[innerWidth, innerHeight]')).toEqual([500, 600]);
  await expect.poll(() => color(1450, AREA.y + 300)).toEqual(GREEN);
  // An area that starts at 1600 lies wholly beyond the 1500 pixels of vw, so nothing can be shown:
  // the result is false and the window's black background returns.
  expect(await screen.show(view, { ...AREA, x: 1600 })).toBe(false);
  await expect.poll(() => color(AREA.x + 400, AREA.y + 300)).toEqual(BLACK);
});

test('the view shows a ring when it gets the focus from the keyboard, and F6 leaves it', async () => {
  // Samples one pixel inside the left border, where the ring is drawn. A click gives the focus
  // without a ring, so the edge is still green at first.
  const edge = () => color(AREA.x + 1, AREA.y + 300);
  await clickAt(400, 300);
  expect(await edge()).toEqual(GREEN);
  await windowPage.focus('#field');
  await windowPage.keyboard.press('Tab');
  await expect.poll(edge).toEqual(RING);
  await windowPage.keyboard.press('F6');
  await expect.poll(edge).toEqual(GREEN);
});

test('typing, composed text, pasting and editing reach only the page in the view', async () => {
  // Records the keys that reach the window's own document. The list must still be empty at the
  // end, although all typing goes through the window.
  await windowPage.evaluate(() => {
    const keys: string[] = [];
    Object.assign(globalThis, { keys });
    document.addEventListener('keydown', ({ key }) => keys.push(key));
  });
  await clickAt(100, 30);
  await windowPage.keyboard.type('Grüße ');
  const session = await windowPage.createCDPSession();
  // The composed character is only provisional: the inserted text replaces it, so it is missing
  // from the final value. Backspace then removes the question mark and leaves "Grüße 日本!".
  await session.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  await session.send('Input.insertText', { text: '日本' });
  await windowPage.keyboard.type('!?');
  await windowPage.keyboard.press('Backspace');
  await expect.poll(() => inView('document.querySelector("#name").value')).toBe('Grüße 日本!');
  await windowPage.keyboard.down('Control');
  await windowPage.keyboard.press('KeyA');
  await windowPage.keyboard.up('Control');
  await windowPage.keyboard.type('new');
  await expect.poll(() => inView('document.querySelector("#name").value')).toBe('new');
  expect(await windowPage.$eval('#field', (field) => (field as HTMLInputElement).value)).toBe('');
  expect(await windowPage.evaluate('keys')).toEqual([]);

  // Once the view is hidden, typing belongs to the window's own field again, and the page keeps
  // its old value.
  await screen.hide();
  await windowPage.focus('#field');
  await windowPage.keyboard.type('mine');
  expect(await windowPage.$eval('#field', (field) => (field as HTMLInputElement).value)).toBe('mine');
  expect(await inView('document.querySelector("#name").value')).toBe('new');
});

test('the pointer can click, select words and scroll, and changes its shape', async () => {
  await clickAt(40, 150, { count: 2 });
  await expect.poll(() => inView('getSelection().toString().trim()')).toBe('some');
  await clickAt(40, 150, { button: 'right' });
  await expect.poll(() => inView('seen')).toEqual(['dblclick words', 'contextmenu words']);
  // The point lies on the link, whose cursor names an image first and `pointer` second. The window
  // is expected to use the keyword.
  await windowPage.mouse.move(AREA.x + 30, AREA.y + 108);
  await expect.poll(canvas).toContain('cursor: pointer');
  await windowPage.mouse.wheel({ deltaY: 200 });
  await expect.poll(() => inView('scrollY')).toBe(200);
});

test('a drop-down list opens above the view, and a choice is reported once', async () => {
  await clickAt(50, 70);
  // The closed list ends at y 80, so a colour other than green at y 95 can only come from the
  // opened list.
  await expect.poll(() => color(AREA.x + 60, AREA.y + 95)).not.toEqual(GREEN);
  // One step down from red skips the disabled green and lands on blue. Exactly one input and one
  // change event may follow.
  await windowPage.keyboard.press('ArrowDown');
  await windowPage.keyboard.press('Enter');
  await expect
    .poll(() => inView('[document.querySelector("#color").value, ...seen]'))
    .toEqual(['blue', 'input color', 'change color']);
});

test('file fields, date pickers and context menus, which the view cannot show, are reported', async () => {
  await view.page.setContent(`${PAGE}<style>input { left: 20px; width: 200px; height: 20px }</style>
    <input type="file" style="top:240px"><input type="date" style="top:280px">`);
  // The heights hit the file field (240 to 260), the date field (280 to 300) and empty page below
  // them.
  for (const [y, button, wish] of [
    [250, 'left', 'file'],
    [290, 'left', 'picker'],
    [400, 'right', 'menu'],
  ] as const) {
    await clickAt(40, y, { button });
    await expect.poll(() => onMissing.mock.lastCall).toEqual([wish]);
  }
});

test('the user answers the dialogs of a page, and sees which site asks', async () => {
  const server = await serveLoopback(() => ({ headers: { 'content-type': 'text/html' }, body: PAGE }));
  // The page is loaded from a server because the dialog names the host that asks, and content set
  // directly would have none.
  await view.page.goto(server.url);
  await clickAt(30, 210);
  const { host } = new URL(server.url);
  const texts = async () => (await windowNodes()).map(({ nodeValue }) => nodeValue);
  await expect.poll(texts).toEqual(expect.arrayContaining([`${host} says`, 'Your name?']));
  await windowPage.keyboard.type('Grace');
  await windowPage.keyboard.press('Enter');
  await expect.poll(() => inView('window.answer')).toBe('Grace');
  await view.page.goto('about:blank');
  await server.close();
});

test('all views are still updated after a hidden page was closed', async () => {
  const { browser } = opened;
  const isSeen = async (shown: View, name: string, seen: number[]) => {
    await shown.page.evaluate((background) => Object.assign(document.body.style, { background }), name);
    await expect.poll(() => color(AREA.x + 400, AREA.y + 300), { message: name }).toEqual(seen);
  };
  const second = await browser.openView({ popups: 'here', lasting: true });
  // Closes a hidden page first beside one view and then beside two, and checks each time that all
  // remaining views still deliver new pictures.
  for (const views of [[view], [view, second]]) {
    const hidden = await browser.openView({ popups: 'refuse' });
    await hidden.page.setContent(PAGE);
    await hidden.page.close();
    for (const shown of views) {
      await shown.page.setContent(PAGE);
      await screen.show(shown, AREA);
      // Two colours in a row make sure that the picture really changes; a view stuck on its first
      // picture would fail at the second.
      await isSeen(shown, 'rgb(255,0,0)', [8, 0, 0]);
      await isSeen(shown, 'rgb(0,0,255)', [0, 0, 8]);
    }
  }
  await screen.show(view, AREA);
  await browser.closeView(second);
});

test('while an agent captures a part of the page, the user still sees all of it', async () => {
  await inView(`document.getElementById('words').style.background = 'rgb(255,0,0)'`);
  await expect.poll(() => color(AREA.x + 22, AREA.y + 142)).toEqual([8, 0, 0]);
  await capturePage(view.page, { clip: { x: 20, y: 140, width: 40, height: 20 } });
  // Looks eight times without polling, at a point outside the captured clip. Polling would forgive
  // a moment in which the user sees only the clip.
  for (let look = 0; look < 8; look++) expect(await color(AREA.x + 400, AREA.y + 300)).toEqual(GREEN);
});

test('a page that is shown while an agent captures it fills the area afterwards, too', async () => {
  // Showing and capturing overlap here, and the outcome could depend on timing, hence ten rounds.
  // Each starts from the hidden width of 1280, so a size restored too late by the capture would
  // show up as something other than 800.
  for (let time = 0; time < 10; time++) {
    await screen.hide();
    await expect.poll(() => inView('innerWidth')).toBe(1280);
    const captured = capturePage(view.page, { clip: { x: 0, y: 0, width: 700, height: 500 } });
    await screen.show(view, AREA);
    await captured;
    expect(await inView('innerWidth')).toBe(AREA.width);
  }
});

test('a forgotten picture is not left in the area', async () => {
  // Without a live view, the area still shows the last picture. After forgetPicture the same call
  // must leave it black.
  await screen.rest(AREA);
  expect(await color(AREA.x + 400, AREA.y + 300)).not.toEqual(BLACK);
  await screen.hide();
  screen.forgetPicture();
  await screen.rest(AREA);
  expect(await color(AREA.x + 400, AREA.y + 300)).toEqual(BLACK);
});

test("the window's page and the view's page cannot detect each other", async () => {
  const names =
    'Object.getOwnPropertyNames(window).filter((name) => /tarvo|surface|post[0-9a-f]{8}|probe/i.test(name))';
  expect(await windowPage.evaluate(names)).toEqual([]);
  expect(await inView(names)).toEqual([]);
  expect(await inView('navigator.webdriver')).toBe(false);
});

test('a crashed page shows a notice, and can be loaded again', async () => {
  const server = await serveLoopback(() => ({ headers: { 'content-type': 'text/html' }, body: PAGE }));
  await view.page.goto(server.url);
  // Climbs from the text to its element and on to that element's parent, which carries the
  // `hidden` attribute. If the text were not found at all, this would return true, so the check
  // before the crash also proves that the notice exists and is hidden.
  const isSaid = async () => {
    const nodes = await windowNodes();
    const { parentId } = nodes.find(({ nodeValue }) => nodeValue === 'This page has crashed.') ?? {};
    const notice = nodes.find(({ nodeId }) => nodeId === parentId)?.parentId;
    return !nodes.find(({ nodeId }) => nodeId === notice)?.attributes?.includes('hidden');
  };
  expect(await isSaid()).toBe(false);
  const session = await view.page.createCDPSession();
  // The page dies while it handles this command, so a rejection is expected and swallowed. The
  // test does not wait for an answer.
  session.send('Page.crash').catch(() => {});
  await expect.poll(isSaid).toBe(true);
  // Clicks 18 pixels below the centre of the view, on the part of the notice that loads the page
  // again.
  await clickAt(AREA.width / 2, AREA.height / 2 + 18);
  await expect.poll(isSaid).toBe(false);
  await expect.poll(() => color(AREA.x + 400, AREA.y + 300)).toEqual(GREEN);
  await server.close();
});

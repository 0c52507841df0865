// Everything that agents do with a page: in the agents' view while the window shows it, in the same view
// while it is hidden, and on a hidden page.

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { type AgentBrowser, capturePage, safeGoto } from '../../src/browser/browser.ts';
import type { Site } from '../doubles/sites.ts';
import { type Application, BOUNDS, openApplication } from './harness.ts';

const COMPOSER = `<h1>Compose</h1>
  <textarea id="plain"></textarea>
  <div id="rich" contenteditable style="min-height:20px"></div>
  <button id="send" onclick="sent = [event.isTrusted, document.querySelector('#plain').value]">Send</button>
  <outer-part></outer-part>
  <script>
    const inner = document.querySelector('outer-part').attachShadow({ mode: 'open' });
    inner.innerHTML = '<inner-part></inner-part>';
    inner.firstChild.attachShadow({ mode: 'open' }).innerHTML =
      '<div role="textbox" contenteditable style="min-height:20px"></div><input type="file">';
  </script>`;

const site: Site = ({ url, method }) => {
  if (url.pathname === '/favicon.ico') return undefined;
  // This promise never settles, so a load of /slow stays pending until something stops it.
  if (url.pathname === '/slow') return new Promise(() => {});
  if (url.pathname === '/api') return { body: JSON.stringify({ made: method }) };
  if (url.pathname === '/busy') return { status: 429, body: 'Slow down' };
  return {
    headers: { 'set-cookie': 'hidden=yes; Path=/; Secure; HttpOnly' },
    body: `<title>${url.pathname}</title>${COMPOSER}`,
  };
};

let app: Application;
let browser: AgentBrowser;
beforeAll(async () => {
  app = await openApplication({ 'x.com': site });
  browser = app.start();
});
afterAll(async () => {
  await browser?.shutDown();
  await app?.close();
});

/**
 * Passing null instead of a rectangle takes the view off the window, which gives the parked and
 * hidden cases.
 */
const placeView = (shown: boolean) =>
  browser.handlers['set-browser-bounds']?.(shown ? BOUNDS : null, { via: 'app' });

// The whole suite runs once per kind of page. Shown and parked both use the agents' own page and
// differ only in the bounds set beforehand, while hidden gets a separate page from newHiddenPage.
// The tests of one kind share that page, so the test that closes it has to come last.
describe.each(['shown', 'parked', 'hidden'])('on a %s page', (where) => {
  let page: Page;
  beforeAll(async () => {
    await placeView(where === 'shown');
    page = where === 'hidden' ? (await browser.newHiddenPage()).page : await browser.getPaintingAgentPage();
  });
  // A fresh load before each test throws away typed text, page listeners, the global sent and any
  // address set with pushState.
  beforeEach(async () => {
    await page.goto('https://x.com/compose', { waitUntil: 'domcontentloaded' });
  });
  // Joins the editor's child nodes and counts a node without text, such as a br, as a line break.
  // The nodes "first", br and "zweite 👋" therefore give "first\nzweite 👋".
  const richText = () =>
    page.$eval('#rich', (editor) => [...editor.childNodes].map((node) => node.textContent || '\n').join(''));

  test('pages load and reload, stop loading, and return their status, address and title', async () => {
    const response = await safeGoto(page, 'https://x.com/home', { waitUntil: 'domcontentloaded' }, 'twitter');
    expect([response?.status(), page.url(), await page.title()]).toEqual([
      200,
      'https://x.com/home',
      '/home',
    ]);
    expect((await page.reload())?.ok()).toBe(true);
    await expect(safeGoto(page, 'https://x.com/busy', {}, 'twitter')).rejects.toThrow(
      'Rate limited by twitter',
    );
    // The catch is attached at once, so the rejection is handled even if it comes before the await
    // below, and its message becomes the value to check.
    const endless = page.goto('https://x.com/slow').catch((error: Error) => error.message);
    const session = await page.createCDPSession();
    // Stopping makes sense only once the load is under way, so the test first waits until the
    // request has reached the server.
    await expect.poll(() => app.sites.requests.some(({ url }) => url.pathname === '/slow')).toBe(true);
    // The request list is shared by all three kinds of page. Without emptying it, the poll above
    // would succeed at once for the next kind, on the /slow request of this one.
    app.sites.requests.length = 0;
    await session.send('Page.stopLoading');
    expect(await endless).toContain('net::ERR_ABORTED');
  });

  test('functions and elements of the page can be used, and conditions waited for', async () => {
    await page.bringToFront();
    expect(await page.evaluate((a, b) => [a + b, document.hasFocus()], 1, 2)).toEqual([3, true]);
    const handle = await page.evaluateHandle(() => document.querySelector('#send'));
    expect(await handle.asElement()?.evaluate((button) => button.textContent)).toBe('Send');
    await handle.dispose();
    // The delay of 50 ms lets evaluate return before the address changes, so that waitForFunction
    // has something to wait for.
    await page.evaluate(() => setTimeout(() => history.pushState(null, '', '/next'), 50));
    await page.waitForFunction(() => location.pathname === '/next');
    await page.waitForSelector('#send', { visible: true });
    await expect(page.waitForSelector('#missing', { timeout: 50 })).rejects.toThrow('50ms');
  });

  test('a real pointer and real keys write, break lines, select and replace', async () => {
    await page.click('#plain');
    await page.keyboard.type('one\ntwo');
    // Control+A has to select both lines for Backspace to clear them. If it did not, the value
    // sent further down would hold more than "hello".
    await page.keyboard.down('Control');
    await page.keyboard.press('KeyA');
    await page.keyboard.up('Control');
    await page.keyboard.press('Backspace');
    await page.type('#plain', 'hello', { delay: 1 });
    const box = await (await page.$('#send'))?.boundingBox();
    await page.mouse.click((box?.x ?? 0) + 5, (box?.y ?? 0) + 5);
    // The string is evaluated as an expression in the page, where the button's handler has set
    // sent. Its first entry is event.isTrusted, which is true for real input and false for events
    // that a script dispatches.
    expect(await page.evaluate('sent')).toEqual([true, 'hello']);

    await page.focus('#rich');
    await page.keyboard.type('first');
    // Shift+Enter puts a br into the editor rather than starting a new block, and richText depends
    // on that to report one line break.
    await page.keyboard.down('Shift');
    await page.keyboard.press('Enter');
    await page.keyboard.up('Shift');
    await page.keyboard.sendCharacter('zweite 👋');
    expect(await richText()).toBe('first\nzweite 👋');
    const session = await page.createCDPSession();
    // The editing command travels with the key event, so no key has to be named. It selects the
    // whole text, and the insertText that follows replaces the selection.
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['selectAll'] });
    await session.send('Input.insertText', { text: 'all new' });
    await session.detach();
    expect(await richText()).toBe('all new');
  });

  test('an editor and a file field inside nested shadow roots are found and filled', async () => {
    // The >>> combinator of Puppeteer searches through nested shadow roots, which
    // document.querySelector does not enter.
    const composer = await page.waitForSelector('outer-part >>> [role="textbox"]');
    await composer?.click();
    await page.keyboard.type('deep');
    expect(await composer?.evaluate((editor) => editor.textContent)).toBe('deep');
    const file = join(app.userDataDir, 'picture.png');
    writeFileSync(file, 'not really');
    const input = await page.$('outer-part >>> input');
    // The type inferred from this selector is too general for uploadFile, which needs the handle
    // of an input element. The cast supplies that type and changes nothing at run time.
    await (input as Awaited<ReturnType<typeof page.$<'input'>>>)?.uploadFile(file);
    expect(await input?.evaluate((field) => (field as HTMLInputElement).files?.[0].name)).toBe('picture.png');
  });

  test('text can be copied and pasted', async () => {
    await page.evaluate(() => navigator.clipboard.writeText('copied'));
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('copied');
    await page.focus('#rich');
    await page.keyboard.down('Control');
    await page.keyboard.press('KeyV');
    await page.keyboard.up('Control');
    // The paste may reach the editor after the key calls have returned, so the text is polled
    // instead of read once.
    await expect.poll(() => richText()).toBe('copied');
  });

  test('responses of the site and cookies hidden from scripts can be read', async () => {
    // The wait is set up before the request is made, because a response that arrived earlier would
    // be missed.
    const answer = page.waitForResponse((response) => response.url().endsWith('/api'));
    // With void the function returns undefined instead of the promise of fetch, so evaluate does
    // not wait for the answer.
    await page.evaluate(() => void fetch('/api', { method: 'POST', body: 'draft' }));
    const response = await answer;
    expect([await response.json(), response.request().postData()]).toEqual([{ made: 'POST' }, 'draft']);
    const cancel = new AbortController();
    // The predicate never matches, so the abort signal is what ends this wait here.
    const never = page.waitForResponse(() => false, { signal: cancel.signal });
    cancel.abort();
    await expect(never).rejects.toThrow();
    // The cookie is HttpOnly and so absent from document.cookie. It has to be read through the
    // browser context.
    const cookies = await page.browserContext().cookies();
    expect(cookies).toContainEqual(expect.objectContaining({ name: 'hidden', value: 'yes', httpOnly: true }));
  });

  test('a dialog of the page blocks nothing, whoever answers it', async () => {
    // The test has no dialog listener yet, and confirm must still return true instead of blocking
    // the page.
    expect(await page.evaluate(() => confirm('Sure?'))).toBe(true);
    const asked: string[] = [];
    const answer = (dialog: { message(): string; accept(text?: string): Promise<void> }) => {
      asked.push(dialog.message());
      dialog.accept('Ada');
    };
    page.on('dialog', answer);
    expect(await page.evaluate(() => prompt('Name?'))).toBe('Ada');
    // Without this the listener would stay on the shared page and also answer the beforeunload
    // dialog provoked below.
    page.off('dialog', answer);
    expect(asked).toEqual(['Name?']);

    // Chromium shows a beforeunload dialog only after the user has interacted with the page, and
    // the typing counts as that.
    await page.type('#plain', 'half a post');
    await page.evaluate(() => {
      addEventListener('beforeunload', (event) => event.preventDefault());
    });
    expect((await page.goto('https://x.com/elsewhere'))?.status()).toBe(200);
  });

  test('screenshots of the whole page or a part can be taken', async () => {
    // Decodes the base64 JPEG inside the page, so the size comes from the picture itself and needs
    // no image library in Node.
    const size = async (picture: string) =>
      page.evaluate(async (data) => {
        const { width, height } = await createImageBitmap(
          await (await fetch(`data:image/jpeg;base64,${data}`)).blob(),
        );
        return [width, height];
      }, picture);
    const whole = await page.evaluate(() => [innerWidth, innerHeight]);
    // A shown page takes the 900 by 700 of BOUNDS, while parked and hidden pages measure 1280 by
    // 900. The capture below must have the same size, so one CSS pixel is one pixel of the
    // picture.
    expect(whole).toEqual(where === 'shown' ? [900, 700] : [1280, 900]);
    expect(await size(await capturePage(page))).toEqual(whole);
    const clip = { x: 10, y: 10, width: 50, height: 40 };
    expect(await size(await capturePage(page, { quality: 50, clip }))).toEqual([50, 40]);
    expect(await size(await page.screenshot({ type: 'jpeg', clip, encoding: 'base64' }))).toEqual([50, 40]);
  });

  test('closing the view ends a waiting call with a message that callers recognise', async () => {
    // A timeout of 0 switches the limit off, so the wait can end only because its page goes away.
    const waiting = page.waitForFunction(() => false, { timeout: 0 }).catch((error: Error) => error.message);
    await page.close();
    if (where !== 'hidden') {
      // Closing the agents' shared page leaves it usable, as this call shows. Its waiting call
      // ends when recycleView replaces the view, whereas for a hidden page the close itself is
      // enough.
      expect(await page.evaluate(() => 1)).toBe(1);
      await browser.recycleView('stalled');
    }
    expect(await waiting).toMatch(/target closed|session closed|connection closed|detached/i);
  });
});

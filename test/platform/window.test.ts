/*
 * Drives an application window in a real browser and checks both directions of its bridge: calls
 * from the page's `app` object to a handler in this process, and events sent back to the page.
 * Most tests share one window. Before each of them the handler is reset to echo its payload and
 * one.html is loaded, which also discards whatever the previous test left in the page. Tests that
 * close a window or need a particular profile open their own. The rest covers loading, crashes,
 * keyboard, drag and drop, clipboard and file dialogs.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Frame } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AppWindow } from '../../src/platform/platform.ts';
import { freePort } from '../doubles/port.ts';
import { openTestWindow, type TestWindow } from './open-window.ts';
import { temporaryFolder, writeProgram } from './temporary.ts';

/**
 * The first page has a frame for the test about strangers. The second has a strict content policy,
 * under which `app` must work all the same.
 */
const PAGES = {
  'one.html': '<title>One</title><iframe srcdoc="<p>frame</p>"></iframe>',
  'two.html': `<meta http-equiv="Content-Security-Policy" content="default-src 'self'"><title>Two</title>`,
};

let opened: TestWindow;
let window: AppWindow;
const handle = vi.fn<(channel: string, payload: unknown) => unknown>();

beforeAll(async () => {
  // Maps names in the page to channels of the handler: app.slow() arrives as 'slow-channel'.
  const methods = { echo: 'echo', slow: 'slow-channel' };
  opened = await openTestWindow(PAGES, { methods, handle: (...call) => handle(...call) });
  window = opened.window;
});
beforeEach(async () => {
  handle.mockReset().mockImplementation((_channel, payload) => payload);
  await window.load('one.html');
});
afterAll(() => opened.remove());

/** Runs in the page, where `app` is the object under test. */
const inPage = <T>(code: string) => window.page.evaluate(code) as Promise<T>;

test('a method sends its one argument and resolves with the answer', async () => {
  // Quotes, umlauts and the line separator U+2028 would be damaged by careless quoting on the way
  // to the handler or back.
  expect(await inPage(`app.echo({text: 'ä "\\u2028', list: [1, null]})`)).toEqual({
    text: 'ä "\u2028',
    list: [1, null],
  });
  await inPage('app.slow()');
  expect(handle).toHaveBeenLastCalledWith('slow-channel', undefined);
});

test('requests that a page sends while it is left are handled, but none after it was reported as left', async () => {
  const heard: unknown[] = [];
  handle.mockImplementation((_channel, payload) => void heard.push(payload));
  window.onPageLeft(() => heard.push('gone'));
  // The page sends one request while it is being left and then keeps sending every millisecond.
  // Some of the later ones may still be handled, but nothing may follow 'gone' in the list.
  await inPage(`addEventListener('beforeunload', () => {
    app.echo('last');
    setInterval(() => app.echo('later'), 1);
  })`);
  await window.load('two.html');
  expect(heard).toContain('last');
  expect(heard.at(-1)).toBe('gone');
});

test('an error in a handler reaches the page as a message, without the stack of this process', async () => {
  const failure =
    'app.echo().then(() => null, (error) => [error instanceof Error, error.message, error.stack])';
  const cases = [
    [() => Promise.reject(new Error('No such agent')), 'No such agent'],
    [() => ({ size: 1n }), expect.stringContaining('BigInt')],
  ] as const;
  for (const [answer, message] of cases) {
    handle.mockImplementation(answer);
    const [isError, text, stack] = await inPage<[boolean, string, string]>(failure);
    expect([isError, text]).toEqual([true, message]);
    expect(stack).not.toMatch(/\.ts|node:|node_modules/);
  }
});

test('an event reaches every subscriber, also when one of them fails', async () => {
  await inPage(
    `got = []; app.onNews(() => { throw new Error('mine'); }); app.onNews((news) => got.push(news))`,
  );
  window.send('news', { id: 1 });
  window.send('unheard', {});
  window.send('news', undefined);
  // The call makes a round trip after the events were sent, so they have arrived when `got` is
  // read. An undefined payload reaches subscribers as null.
  expect(await inPage('app.echo().then(() => got)')).toEqual([{ id: 1 }, null]);
});

test('frames and foreign pages can neither call methods nor receive events', async () => {
  const session = await window.page.createCDPSession();
  await session.send('Runtime.enable');
  // Adding the binding again without naming a context exposes it to frames and foreign pages too.
  // The message imitates a real request, so only a check of the sender can keep it from the
  // handler.
  const callFrom = async (frame: Frame) => {
    await session.send('Runtime.removeBinding', { name: '__appPost' });
    await session.send('Runtime.addBinding', { name: '__appPost' }); // as if the page had gained access to it
    await frame.evaluate(`__appPost(JSON.stringify({id: 1, method: 'echo', payload: 'stranger'}))`);
  };
  const frame = window.page.frames()[1];
  expect(await frame.evaluate('typeof app')).toBe('undefined');
  await callFrom(frame);

  const foreign = join(temporaryFolder(), 'foreign.html');
  writeFileSync(foreign, '<title>Foreign</title>');
  for (const address of [pathToFileURL(foreign).href, 'data:text/html,<title>Foreign</title>']) {
    await window.page.goto(address);
    // `app` exists even on these pages, so the subscription itself works, and the empty list shows
    // that the event was withheld.
    await inPage(`got = []; app.onNews((news) => got.push(news))`);
    await callFrom(window.page.mainFrame());
    window.send('news', 'secret');
    expect(await inPage('got')).toEqual([]);
  }
  await window.load('two.html');
  expect(await inPage(`app.echo('ours')`)).toBe('ours');
  // Covers the whole test: had any stranger's message been handled, it would stand before 'ours'.
  expect(handle.mock.calls).toEqual([['echo', 'ours']]);
  await session.detach();
});

test('a page never gets the answer to a request of the previous page', async () => {
  const { promise: late, resolve: answerLate } = Promise.withResolvers();
  handle.mockImplementation((channel, payload) => (channel === 'slow-channel' ? late : payload));
  // Ends in undefined because evaluate would otherwise wait for the promise of app.slow(), which
  // is still open at this point.
  await inPage('app.slow(); undefined');
  await expect.poll(() => handle.mock.calls.length).toBe(1);
  await window.load('two.html');
  const { promise: own, resolve: answerOwn } = Promise.withResolvers();
  handle.mockImplementation(() => own);
  // Not awaited yet: the answer for the first page has to arrive while this request is pending. A
  // mix-up would resolve it with the wrong text.
  const answer = inPage('app.echo()');
  await expect.poll(() => handle.mock.calls.length).toBe(2);
  answerLate('for the first page');
  await late;
  answerOwn('for the second page');
  expect(await answer).toBe('for the second page');
});

test('of several pages loaded at once the last one wins, and only pages of the folder can be loaded', async () => {
  const loads = ['two.html', 'one.html', 'two.html'].map((page) => window.load(page));
  // A load that is overtaken by a newer one resolves to false instead of throwing, so callers can
  // tell that their page is not the one shown.
  expect(await Promise.all(loads)).toEqual([false, false, true]);
  expect(await window.page.title()).toBe('Two');
  for (const outside of ['../two.html', '/etc/passwd', '']) {
    await expect(window.load(outside)).rejects.toThrow('Not a page of the window');
  }
});

test('closing the window while it loads a page is no error', async () => {
  // Accepts connections but never answers, so the script of the page stays pending and the load
  // cannot finish. Waiting for the connection makes sure that the window is closed in the middle
  // of loading.
  const silent = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void silent.close());
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const other = await openTestWindow({ 'endless.html': `<script src="http://127.0.0.1:${port}"></script>` });
  const loading = other.window.load('endless.html');
  await once(silent, 'connection');
  await other.window.page.close();
  expect(await loading).toBe(false);
  await other.remove();
});

test('after a kill, the next start closes the window that was left behind', async () => {
  const profileDir = temporaryFolder();
  const port = await freePort();
  const holder = join(import.meta.dirname, 'window-holder.ts');
  const killed = spawn(process.execPath, [holder, profileDir, String(port)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The holder prints its only line after the window is open, so the first output means that it
  // can be killed.
  await once(killed.stdout, 'data');
  // SIGKILL cannot be caught, so the holder has no chance to close its browser.
  killed.kill('SIGKILL');
  await once(killed, 'exit');
  // Because of its port, the window does not close automatically.
  const oldWindow = () => fetch(`http://127.0.0.1:${port}/json/version`);
  expect((await oldWindow()).ok).toBe(true);

  // The same profile folder is what links this start to the window left behind. Afterwards the old
  // port must refuse connections.
  const next = await openTestWindow(PAGES, { profileDir });
  onTestFinished(() => next.remove());
  expect(await next.window.load('one.html')).toBe(true);
  await expect(oldWindow()).rejects.toThrow();
});

test('a crash is reported, and loading a page restores the window', async () => {
  const crashed = new Promise<void>((resolve) => window.onCrashed(resolve));
  window.client.send('Page.crash').catch(() => {});
  await crashed;
  expect(await window.load('two.html')).toBe(true);
  expect(await inPage(`app.echo('back')`)).toBe('back');
});

test('editing shortcuts work by key, whatever alphabet the keyboard types', async () => {
  await inPage(`stopped = {};
    addEventListener('keydown', (event) => { stopped[event.key] = event.defaultPrevented; });`);
  // Each pair is the character that the layout types and the Latin letter of the same key: 'мV'
  // sends м with key code 86, the code of V. Modifier 2 is Control. Pasting must go through to the
  // browser, while Ctrl+T is stopped in every alphabet.
  for (const [key, letter] of ['vv', 'мV', 'ωV', 'tt', 'еT', 'τT']) {
    const windowsVirtualKeyCode = letter.toUpperCase().charCodeAt(0);
    await window.client.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      modifiers: 2,
      key,
      windowsVirtualKeyCode,
    });
  }
  expect(await inPage('stopped')).toEqual({ v: false, м: false, ω: false, t: true, е: true, τ: true });
});

test('text can be dropped into a field, and nothing else can be dropped anywhere', async () => {
  await inPage(`document.body.innerHTML = '<textarea style="position: fixed; inset: 0 0 auto; height: 99px">';
    left = [];
    addEventListener('drop', (event) => { left.push(!event.defaultPrevented); });`);
  // The field covers the top 99 pixels, so y 50 hits it and y 300 misses. `left` notes for each
  // drop whether the browser may act on it: a link on the field and text beside it are stopped,
  // text on the field is not.
  const drop = async (y: number, mimeType: string) => {
    const data = { items: [{ mimeType, data: 'https://example.com/' }], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await window.client.send('Input.dispatchDragEvent', { type, x: 50, y, data });
    }
  };
  await drop(50, 'text/uri-list');
  await drop(300, 'text/plain');
  await drop(50, 'text/plain');
  await expect.poll(() => inPage('document.querySelector("textarea").value')).toBe('https://example.com/');
  expect(await inPage('left')).toEqual([false, false, true]);
});

test('the main process reads and writes the clipboard', async () => {
  await window.clipboard.writeText('draft\n😀');
  expect(await window.clipboard.readText()).toBe('draft\n😀');
});

test('selected files and folders are returned with their paths', async () => {
  const folder = temporaryFolder();
  for (const name of ['a.csv', 'b.csv']) writeFileSync(join(folder, name), '');
  const choose = async <T>(dialog: () => Promise<T>, paths: string[]) => {
    // Starts waiting before the dialog is opened, as the chooser could otherwise appear unnoticed.
    // The promise of the dialog settles only after the chooser was accepted or cancelled, so it is
    // awaited last.
    const chooser = window.page.waitForFileChooser();
    const chosen = dialog();
    if (paths.length > 0) await (await chooser).accept(paths);
    else await (await chooser).cancel();
    return chosen;
  };
  const files = [join(folder, 'a.csv'), join(folder, 'b.csv')];
  const pickFiles = () => window.pickFiles({ extensions: ['csv'], multiple: true });
  expect(await choose(pickFiles, files)).toEqual(files);
  expect(await choose(pickFiles, [])).toEqual([]);

  const programs = temporaryFolder();
  // With an empty folder as PATH no system dialog is found, and choosing a folder falls back to
  // the browser's chooser. Once a fake zenity stands there, it is used instead.
  vi.stubEnv('PATH', programs);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await choose(() => window.pickFolder('Your folder'), [folder])).toBe(folder);
  // Prints a path only if its third argument is the expected title. For 'Another' the comparison
  // fails, the script ends with status 1 and no output, and the result is null.
  writeProgram(programs, 'zenity', `[ "$3" = "--title=Your folder" ] && echo '/home/ada/my repo'`);
  expect(await window.pickFolder('Your folder')).toBe('/home/ada/my repo');
  expect(await window.pickFolder('Another')).toBeNull();
});

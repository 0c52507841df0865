/*
 * Starts real browsers to check how the application takes over, shares and closes the one on its
 * profile and port. `place` gives a test a temporary profile and a free port, and every `open()`
 * on that place acts as another run of the application. `disconnect` lets go of a browser and
 * leaves it running, as after a crash, while `end` closes it. Several tests ask the debugging
 * address `/json/version` whether a browser is still there.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { splitWords } from '../../src/platform/browser/words.ts';
import { browserSession } from '../../src/platform/browser-session.ts';
import { createBackgroundBrowser, findBrowser, rootSwitches } from '../../src/platform/platform.ts';
import { makeCertificate } from '../doubles/certificate.ts';
import { isClosedToOthers } from '../doubles/closed-to-others.ts';
import { PICTURE } from '../doubles/picture.ts';
import { freePort } from '../doubles/port.ts';

/**
 * `expires` is in seconds, hence the division. A cookie without an expiry would last just for the
 * session and could not show that logins survive a restart.
 */
const COOKIE = {
  name: 'login',
  value: 'kept',
  domain: 'example.org',
  path: '/',
  expires: Date.now() / 1000 + 9999,
};

async function place() {
  vi.stubEnv('TARVO_HEADLESS', '1');
  const profileDir = mkdtempSync(join(tmpdir(), 'tarvo-profile-'));
  // Vitest runs these hooks in reverse order, so browsers opened later are ended before their
  // profile is deleted. The retries help while files are still in use.
  onTestFinished(() => rmSync(profileDir, { recursive: true, force: true, maxRetries: 5 }));
  const options = { profileDir, port: await freePort() };
  return {
    ...options,
    // Makes a handle without starting a browser; `start` does that, or a first use such as
    // `setCookies`.
    open() {
      const browser = createBackgroundBrowser(options);
      onTestFinished(() => browser.end());
      return browser;
    },
  };
}

test('a browser left behind by a killed application is replaced, and its logins are kept', async () => {
  const { open, profileDir } = await place();
  const orphan = open();
  await orphan.setCookies([COOKIE]);
  await orphan.disconnect();
  const next = open();
  expect(await next.cookies()).toMatchObject([{ name: 'login', value: 'kept' }]);
  expect(isClosedToOthers(profileDir)).toBe(true);
});

test('a browser with our profile that somebody else has started makes room', async () => {
  const { open, profileDir, port } = await place();
  // As Windows does it after updates at night. Nothing in the profile tells of that browser.
  const unseen = spawn(
    findBrowser(),
    ['--headless', ...rootSwitches(), `--remote-debugging-port=${port}`, `--user-data-dir=${profileDir}`],
    { stdio: 'ignore' },
  );
  // Listening begins before anything can end the process, since an exit that came earlier would be
  // missed and the wait below would never finish.
  const ended = once(unseen, 'exit');
  // `fetch` rejects until the browser listens on its port, and `waitFor` tries again until it
  // succeeds.
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/json/version`), { timeout: 280_000 });
  // Chrome marks a profile as in use with these files on Linux and macOS. Without them the port is
  // the one trace left of the running browser. `force` ignores those that do not exist.
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profileDir, name), { force: true });
  }
  await open().start();
  await ended;
});

test('an application that needed no browser still closes one that was left behind', async () => {
  const { open, port } = await place();
  const orphan = open();
  await orphan.start();
  await orphan.disconnect();
  // This handle was never started, yet its `end` has to find the browser on the port and close it.
  await open().end();
  await expect(fetch(`http://127.0.0.1:${port}/json/version`)).rejects.toThrow();
});

test('an application that exits without cleaning up takes its browser with it', async () => {
  const { profileDir, port } = await place();
  const leaver = join(import.meta.dirname, 'hasty-leaver.ts');
  // Waits for the application to be gone, not for its browser. The browser may take a moment
  // longer, so its end is polled for below.
  await once(spawn(process.execPath, [leaver, profileDir, String(port)], { stdio: 'inherit' }), 'exit');
  const answers = () =>
    fetch(`http://127.0.0.1:${port}/json/version`).then(
      () => true,
      () => false,
    );
  await expect.poll(answers).toBe(false);
});

test('other programs that disconnect from the browser do not close it', async () => {
  const { open, port } = await place();
  await open().start();
  const connect = () => puppeteer.connect({ browserURL: `http://127.0.0.1:${port}` });
  // Twenty clients come and go while `ours` stays connected; the answer it gets afterwards shows
  // that the browser outlived them.
  const others = await Promise.all(Array.from({ length: 20 }, connect));
  const ours = await connect();
  onTestFinished(() => ours.disconnect());
  for (const other of others) await other.disconnect();
  const session = await browserSession(ours);
  expect((await session.send('Browser.getVersion')).product).toContain('Chrome');
});

test('the browser that has the logins is started again, even if another one is preferred', async () => {
  const { open, profileDir } = await place();
  const [program, starts] = [join(profileDir, 'some-browser'), join(profileDir, 'starts')];
  // The script notes its start and then becomes the real browser through `exec`, with the same
  // process id. Script and notes lie in the profile folder and are deleted with it.
  writeFileSync(program, `#!/bin/sh\necho started >> '${starts}'\nexec '${findBrowser()}' "$@"\n`, {
    mode: 0o755,
  });
  vi.stubEnv('TARVO_BROWSER', program);
  const first = open();
  await first.start();
  await first.end();
  // The script is no longer the preferred browser, so a second line in `starts` can come only from
  // the choice remembered for this profile.
  vi.stubEnv('TARVO_BROWSER', '');
  await open().start();
  expect(readFileSync(starts, 'utf8')).toBe('started\nstarted\n');
});

test('another program on the port is left alone, and the browser starts once the port is free', async () => {
  const { open, port } = await place();
  const other = createServer((_request, response) => response.end('mine')).listen(port, '127.0.0.1');
  const browser = open();
  await expect(browser.start()).rejects.toThrow(
    `Agents cannot run until port ${port} is free. Close the program that uses it and restart Tarvo AI.`,
  );
  // The other program must still answer after the failed start, which proves that it was not
  // closed to make room.
  expect(await (await fetch(`http://127.0.0.1:${port}`)).text()).toBe('mine');
  // `close` calls back when the connections have ended, and one that `fetch` keeps alive could
  // hold it up.
  other.closeAllConnections();
  await new Promise((resolve) => other.close(resolve));
  // The same handle is used again: a failed start must not spoil a later one.
  await browser.start();
  expect(browser.version()).toMatch(/^\d+(\.\d+){3}$/);
});

// Quotes hold blanks together and are removed, even in the middle of a word; a backslash keeps the
// next character as it is. So `"f\"g"` becomes `f"g`, and `c\ d` stays one word. Two blanks in a
// row make no empty word.
test.each([
  ['--one  --two=2', ['--one', '--two=2']],
  [
    '--rules="MAP *.a.com 127.0.0.1:1, MAP b ~NOTFOUND" --x',
    ['--rules=MAP *.a.com 127.0.0.1:1, MAP b ~NOTFOUND', '--x'],
  ],
  [`--a='it "is"' --b=\\"c\\ d --e="f\\"g"`, ['--a=it "is"', '--b="c d', '--e=f"g']],
  ['', []],
])('switches are split like on a command line: %s', (line, words) => {
  expect(splitWords(line)).toEqual(words);
});

test('the browser has a network if a site shows it its icon, with its own certificate', async () => {
  const certificate = makeCertificate();
  // Read anew for every request, so the test can change what the site sends while the browser
  // runs.
  let body: string | Buffer = PICTURE;
  const server = createSecureServer(certificate, (_, answer) => answer.end(body)).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose, so the address is known only once the server listens.
  await once(server, 'listening');
  const here = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Sends every host name to the local server, and has Chrome treat that loopback address as one
  // on the public internet.
  const everywhere = `--host-resolver-rules="MAP * ${here}" --ip-address-space-overrides=${here}=public`;
  // In the first round the right picture comes with a certificate the browser does not accept,
  // which must not count as a network. The second round accepts it by its fingerprint.
  for (const [trusted, answer] of [
    ['', false], // as in a hotel that wants a login first
    [`--ignore-certificate-errors-spki-list=${certificate.fingerprint}`, true],
  ] as const) {
    // Switches take effect when the browser process starts, so each round sets them first and
    // opens a browser in a new place.
    vi.stubEnv('TARVO_BROWSER_ARGS', `${everywhere} ${trusted}`);
    const browser = (await place()).open();
    expect(await browser.hasNetwork()).toBe(false);
    await browser.start();
    expect(await browser.hasNetwork()).toBe(answer);
    // With the certificate accepted, a page in place of the picture still means no network. The
    // picture is put back for the next round.
    body = '<h1>Log in first</h1>';
    expect(await browser.hasNetwork()).toBe(false);
    body = PICTURE;
  }
});

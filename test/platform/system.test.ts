/*
 * Tests what the application asks of the operating system, with small shell scripts in place of
 * the desktop's programs. A test writes them into a temporary folder, makes that folder the whole
 * PATH, and reads from a note what a script was called with. The tests of sleep use a fake clock
 * instead. Those for the Mac also pretend another platform and import the module again, so that it
 * starts without anything remembered.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  createSleepBlocker,
  downloadsFolder,
  findBrowser,
  openAddress,
  openFolder,
  userDataFolder,
  watchSleep,
} from '../../src/platform/platform.ts';
import { temporaryFolder, writeProgram } from './temporary.ts';

afterEach(() => void vi.unstubAllEnvs());

test('a sleep is noticed afterwards, and a busy moment is not taken for one', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const woken = vi.fn();
  const { stop } = watchSleep(woken);
  // Jumps the clock without running timers, then lets five seconds pass normally. For 34 the jump
  // is 29, and 29 + 5 makes 34 seconds between two beats.
  const beatAfter = (seconds: number) => {
    vi.setSystemTime(Date.now() + (seconds - 5) * 1000);
    vi.advanceTimersByTime(5000);
  };
  // 34 seconds still count as a busy moment, while the 36 below count as a sleep. The normal beat
  // after that must not report it a second time.
  for (const seconds of [5, 5, 34]) beatAfter(seconds);
  expect(woken).not.toHaveBeenCalled();
  beatAfter(36);
  beatAfter(5);
  expect(woken).toHaveBeenCalledTimes(1);
  stop();
  beatAfter(600);
  expect(woken).toHaveBeenCalledTimes(1);
});

test('the first check after a sleep reports it, and every check waits until everything is ready', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const order: string[] = [];
  const { look, stop } = watchSleep(async () => {
    order.push('woken');
    // Gives others a turn in the middle of the work. A check that did not wait would get `after`
    // into the list before `ready`.
    await null;
    order.push('ready');
  });
  onTestFinished(stop);
  await look();
  order.push('before');
  // Moves the clock by an hour while no timer runs, so `look` has to find the gap by itself. Two
  // checks at once must lead to one report.
  vi.setSystemTime(Date.now() + 3_600_000);
  await Promise.all([look(), look()]);
  order.push('after');
  expect(order).toEqual(['before', 'woken', 'ready', 'after']);
});

test.each([
  ['systemd-inhibit', 'KDE'],
  ['gnome-session-inhibit', 'ubuntu:GNOME'],
  ['systemd-inhibit', 'GNOME'], // when the desktop's own program is missing
])('%s keeps a computer with %s awake until it is stopped', async (program, desktop) => {
  const folder = temporaryFolder();
  const note = join(folder, 'note');
  // `$$` is the number of the shell, and `exec` keeps it for `cat`, so the note names the process
  // that stays running. Renaming the finished file means that the poll never finds half a note.
  writeProgram(folder, program, `echo "$$ $*" > ${note}.new; mv ${note}.new ${note}; exec cat`);
  vi.stubEnv('PATH', folder);
  vi.stubEnv('XDG_CURRENT_DESKTOP', desktop);

  const blocker = createSleepBlocker('An app', 'Work is planned');
  blocker.start();
  // A second start is allowed, and the single `stop` below must still be enough.
  blocker.start();
  await expect.poll(() => existsSync(note)).toBe(true);
  const [pid] = readFileSync(note, 'utf8').split(' ');
  expect(readFileSync(note, 'utf8')).toContain('Work is planned');
  expect(blocker.isStarted()).toBe(true);
  blocker.stop();
  expect(blocker.isStarted()).toBe(false);
  // Signal 0 does nothing to a process but throws if there is none, so this waits until the
  // program has ended.
  await vi.waitFor(() => expect(() => process.kill(Number(pid), 0)).toThrow());
});

test('an address is opened in the browser named by BROWSER, whatever it contains', async () => {
  const folder = temporaryFolder();
  const note = join(folder, 'note');
  // Prints each argument on its own line, which shows whether the address came through in one
  // piece.
  const write = `printf '%s\\n' "$@" > ${note}.new; mv ${note}.new ${note}`;
  const browser = writeProgram(folder, 'browser', write);
  writeProgram(folder, 'xdg-open', write);
  vi.stubEnv('PATH', folder);
  // Holds characters that a shell would act on, and a `%s` that must not be mistaken for the
  // placeholder in BROWSER.
  const address = 'https://example.com/?a=$(touch%20x)&b=;id&c=%s';
  // In the first case the first program of the list is missing, so the second gets its turn, with
  // the address in place of `%s`. Without a placeholder, as in the second case, the address goes
  // to the end.
  const cases = [
    [`/missing/browser %s:${browser} --new-window %s`, ['--new-window', address]],
    [`${browser} -x`, ['-x', address]],
    ['', [address]],
  ] as const;
  for (const [variable, args] of cases) {
    vi.stubEnv('BROWSER', variable);
    expect(await openAddress(address)).toBe(true);
    expect(readFileSync(note, 'utf8').trim().split('\n')).toEqual(args);
  }
  // Other schemes are refused, and so is a text that a program would read as an option.
  for (const refused of ['file:///etc/passwd', 'javascript:alert(1)', '--help', '']) {
    expect(await openAddress(refused)).toBe(false);
  }
  expect(await openFolder(folder)).toBe(true);
  expect(readFileSync(note, 'utf8').trim()).toBe(folder);
});

test('an installed browser is started if the desktop cannot open the address', async () => {
  const folder = temporaryFolder();
  const note = join(folder, 'note');
  vi.stubEnv('PATH', folder);
  vi.stubEnv('TARVO_BROWSER', '');
  // This program and `xdg-open` both report failure, which leaves the `chromium` on the path as
  // the last resort.
  vi.stubEnv('BROWSER', writeProgram(folder, 'refusing', 'exit 1'));
  writeProgram(folder, 'xdg-open', 'exit 4');
  const chromium = writeProgram(folder, 'chromium', `echo "$@" > ${note}`);
  expect(await openAddress('https://example.com/')).toBe(true);
  // The address must end the line, but the browser may get other arguments before it.
  expect(readFileSync(note, 'utf8')).toMatch(/https:\/\/example\.com\/$/m);
  rmSync(chromium);
  vi.stubEnv('TARVO_BROWSER', '/missing');
  expect(await openAddress('https://example.com/')).toBe(false);
});

test('on a Mac, an address is opened by starting the browser directly if it also shows the window', async () => {
  const folder = temporaryFolder();
  const note = join(folder, 'note');
  vi.stubEnv('PATH', folder);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const chrome = writeProgram(folder, 'chrome', `echo "chrome $@" > ${note}`);
  vi.stubEnv('TARVO_BROWSER', chrome);
  writeProgram(folder, 'open', `echo "open $@" > ${note}`);
  // `osascript` answers with the place of the usual browser. The first one contains the program
  // that also shows the window, so that is started directly. Safari is another browser, so `open`
  // does the work.
  for (const [usual, opened] of [
    [folder, 'chrome https://example.com/'],
    ['/Applications/Safari.app', 'open https://example.com/'],
  ]) {
    writeProgram(folder, 'osascript', `echo ${usual}`);
    vi.resetModules();
    const { openAddress } = await import('../../src/platform/platform.ts');
    expect(await openAddress('https://example.com/')).toBe(true);
    expect(readFileSync(note, 'utf8').trim()).toBe(opened);
  }
});

test('on a Mac, agents may still be logged in in the browser that opens links, which is then started directly', async () => {
  const home = temporaryFolder();
  const note = join(home, 'note');
  vi.stubEnv('HOME', home);
  vi.stubEnv('PATH', home);
  vi.stubEnv('TARVO_BROWSER', '');
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  // Builds two applications in the home folder as a Mac lays them out. Each notes its own path,
  // `$0`, so the test can tell which one ran.
  const [chrome, edge] = ['Google Chrome', 'Microsoft Edge'].map((name) => {
    const folder = join(home, `Applications/${name}.app/Contents/MacOS`);
    mkdirSync(folder, { recursive: true });
    return writeProgram(folder, name, `echo "$0 $@" > ${note}`);
  });
  writeProgram(home, 'open', `echo "open $@" > ${note}`);
  writeProgram(home, 'osascript', `echo '${home}/Applications/Google Chrome.app'`);
  vi.resetModules();
  const { findBrowser, openAddress } = await import('../../src/platform/platform.ts');
  // Chrome opens the user's links, so the window gets Edge. The link still has to start Chrome
  // itself and not go through `open`.
  expect(findBrowser()).toBe(edge);
  expect(await openAddress('https://example.com/')).toBe(true);
  expect(readFileSync(note, 'utf8').trim()).toBe(`${chrome} https://example.com/`);
});

test("the folders of the user are taken from the desktop's settings", () => {
  const config = temporaryFolder();
  vi.stubEnv('XDG_CONFIG_HOME', config);
  vi.stubEnv('HOME', '/home/ada');
  vi.stubEnv('TARVO_USER_DATA', '');
  expect(userDataFolder('An app')).toBe(join(config, 'An app'));
  expect(downloadsFolder()).toBe('/home/ada/Downloads');
  // The file is written between two calls, so the answer must not be remembered from the first.
  // `$HOME` in it stands for the home folder, and the comment line must be skipped.
  writeFileSync(join(config, 'user-dirs.dirs'), '# a comment\nXDG_DOWNLOAD_DIR="$HOME/Téléchargements"\n');
  expect(downloadsFolder()).toBe('/home/ada/Téléchargements');
  vi.stubEnv('TARVO_USER_DATA', '/data/second');
  // The configured folder is taken as it is, without the application's name at its end.
  expect(userDataFolder('An app')).toBe('/data/second');
});

test('a browser is found on the path, and one that the user configured must exist', () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'chromium')); // a folder is not a program
  const chrome = writeProgram(folder, 'google-chrome', '');
  const edge = writeProgram(folder, 'microsoft-edge', '');
  vi.stubEnv('PATH', folder);
  vi.stubEnv('TARVO_BROWSER', '');
  expect(findBrowser()).toBe(chrome);
  // A bare name is looked up on the path, and it wins over the Chrome that was found without it.
  vi.stubEnv('TARVO_BROWSER', 'microsoft-edge');
  expect(findBrowser()).toBe(edge);
  vi.stubEnv('TARVO_BROWSER', '/missing/chrome');
  // Chrome is still on the path, but a wrong setting must be reported and not silently replaced by
  // another browser.
  expect(() => findBrowser()).toThrow('TARVO_BROWSER names "/missing/chrome", but there is no such program.');
});

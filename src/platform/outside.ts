// Opens addresses and folders in the user's other programs. They are always passed as an argument, and never
// through a shell.

import { type ChildProcess, spawn } from 'node:child_process';
import { resolve } from 'node:path';
import { findBrowser, installedBrowsers, isLinkBrowser, rootSwitches } from './chromium.ts';

/**
 * A program that cannot open anything has ended by then. Others may run as long as the thing that they
 * opened.
 */
const REFUSAL_MS = 10_000;

/**
 * Opens an address in the user's own browser; false when it is not a web address, or no browser can open it.
 */
export async function openAddress(address: string): Promise<boolean> {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  if (process.platform === 'win32') {
    return startFirst([['rundll32.exe', 'url.dll,FileProtocolHandler', url.href]]);
  }
  if (process.platform === 'darwin') return startFirst([...sharedBrowser(url.href), ['open', url.href]]);
  return startFirst([...chosenBrowsers(url.href), ['xdg-open', url.href], ...anyBrowser(url.href)]);
}

/** Opens a folder in the file manager; false when that is not possible. */
export function openFolder(path: string): Promise<boolean> {
  const programs: Partial<Record<NodeJS.Platform, string>> = { win32: 'explorer.exe', darwin: 'open' };
  return startFirst([[programs[process.platform] ?? 'xdg-open', resolve(path)]]);
}

/**
 * For macOS, if the user's own browser is one that also shows our window, or in which agents work. `open` could
 * pass the address to us, so the browser is started directly. Without our profile, it uses the user's.
 */
function sharedBrowser(address: string): string[][] {
  const own = [findBrowser(), ...installedBrowsers()].find(isLinkBrowser);
  return own ? [[own, address]] : [];
}

/** The variable BROWSER: commands separated by colons, with %s in place of the address. */
function chosenBrowsers(address: string): string[][] {
  const commands = (process.env.BROWSER ?? '').split(':').map((command) => command.trim());
  return commands.filter(Boolean).map((command) => {
    const words = command.split(/\s+/);
    return command.includes('%s')
      ? words.map((word) => word.replaceAll('%s', () => address))
      : [...words, address];
  });
}

/**
 * For small desktops without a default browser, and for root, since browsers refuse to run as root without
 * switches.
 */
function anyBrowser(address: string): string[][] {
  try {
    return [[findBrowser(), ...rootSwitches(), address]];
  } catch {
    return [];
  }
}

/** True as soon as one of the commands has worked. Programs that were started survive this application. */
async function startFirst(commands: string[][]): Promise<boolean> {
  for (const [program, ...args] of commands) {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' });
    child.unref();
    if (await opens(child)) return true;
  }
  return false;
}

function opens(child: ChildProcess): Promise<boolean> {
  return new Promise((done) => {
    setTimeout(done, REFUSAL_MS, true).unref();
    child.once('error', () => done(false));
    // The file manager on Windows exits with 1 even after a success.
    child.once('exit', (code) => done(code === 0 || process.platform === 'win32'));
  });
}

// The folders in which the operating system stores the user's files.

import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The application's folder for this user. TARVO_USER_DATA can name another one. */
export function userDataFolder(name: string): string {
  const { TARVO_USER_DATA, XDG_CONFIG_HOME, APPDATA } = process.env;
  if (TARVO_USER_DATA) return resolve(TARVO_USER_DATA);
  const home = homedir();
  if (process.platform === 'win32') return join(APPDATA ?? join(home, 'AppData', 'Roaming'), name);
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support', name);
  return join(XDG_CONFIG_HOME || join(home, '.config'), name);
}

/**
 * The folder for a browser's profile. On Windows it is separate from the other data, which companies copy
 * between computers.
 */
export function profileFolder(userDataDir: string, name: string): string {
  const { APPDATA, LOCALAPPDATA } = process.env;
  const isUsual = process.platform === 'win32' && APPDATA && LOCALAPPDATA && userDataDir.startsWith(APPDATA);
  return join(isUsual ? userDataDir.replace(APPDATA, LOCALAPPDATA) : userDataDir, name);
}

export function downloadsFolder(): string {
  return (process.platform === 'linux' && chosenDownloadsFolder()) || join(homedir(), 'Downloads');
}

/** The downloads folder on Linux, where its name is translated and the user can move it. */
function chosenDownloadsFolder(): string | undefined {
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs');
  try {
    const path = readFileSync(settings, 'utf8').match(/^XDG_DOWNLOAD_DIR="(.+)"/m)?.[1];
    return path?.replace(/^\$HOME(?=\/|$)/, homedir);
  } catch {
    return undefined;
  }
}

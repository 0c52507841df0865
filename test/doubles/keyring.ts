// A desktop's keychain for tests: a separate session bus with a GNOME keyring.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface Keyring {
  /** Environment for programs that should find it. */
  env: Record<string, string>;
  close(): Promise<void>;
}

export interface KeyringOptions {
  /** The folder of an earlier keyring, whose content is used again. Default: a new one. */
  home?: string;
  /** The keyring is locked, as after a login without a password. */
  locked?: boolean;
}

export async function startKeyring({ home, locked = false }: KeyringOptions = {}): Promise<Keyring> {
  const folder = home ?? mkdtempSync(join(tmpdir(), 'keyring-'));
  const env = {
    HOME: folder,
    XDG_RUNTIME_DIR: folder,
    XDG_DATA_HOME: join(folder, 'data'),
    DISPLAY: '', // nobody could enter the password
  };
  const unlock = 'printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null';
  const script = `${locked ? ':' : unlock}; echo "$DBUS_SESSION_BUS_ADDRESS"; exec cat`;
  const session = spawn('dbus-run-session', ['--', 'sh', '-c', script], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: { ...process.env, ...env },
  });
  const [address] = await once(session.stdout, 'data');
  return {
    env: { ...env, DBUS_SESSION_BUS_ADDRESS: String(address).trim() },
    async close() {
      // After Ctrl+C in a terminal, it has already ended.
      if (session.exitCode === null && session.signalCode === null) {
        const ended = once(session, 'exit');
        session.stdin.end();
        await ended;
      }
      if (!home) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

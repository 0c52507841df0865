// A desktop's keychain for tests: a session bus of its own with an unlocked, empty GNOME keyring.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface Keyring {
  /** Environment for the programs that shall find it. */
  env: Record<string, string>;
  close(): Promise<void>;
}

export async function startKeyring(): Promise<Keyring> {
  const folder = mkdtempSync(join(tmpdir(), 'keyring-'));
  const home = { HOME: folder, XDG_RUNTIME_DIR: folder, XDG_DATA_HOME: join(folder, 'data') };
  const script = `
    printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    echo "$DBUS_SESSION_BUS_ADDRESS"
    exec cat`;
  const session = spawn('dbus-run-session', ['--', 'sh', '-c', script], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: { ...process.env, ...home },
  });
  const [address] = await once(session.stdout, 'data');
  return {
    env: { ...home, DBUS_SESSION_BUS_ADDRESS: String(address).trim() },
    async close() {
      const ended = once(session, 'exit');
      session.stdin.end();
      await ended;
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

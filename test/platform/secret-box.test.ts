/*
 * Seals and opens texts with a key kept in a keyring that is started for the test. `logIn` puts
 * the keyring's variables into the environment, so it must run before `openSecretBox`. Logging out
 * and in again with the same home folder plays a restart of the computer.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { openSecretBox } from '../../src/platform/platform.ts';
import { type KeyringOptions, startKeyring } from '../doubles/keyring.ts';
import { temporaryFolder } from './temporary.ts';

const entry = { service: 'A test', account: 'data-key' };

afterEach(() => void vi.unstubAllEnvs());

async function logIn(options: KeyringOptions) {
  const keyring = await startKeyring(options);
  for (const [name, value] of Object.entries(keyring.env)) vi.stubEnv(name, value);
  // A test may log out itself, and the clean-up calls the same function again. The flag keeps the
  // keyring from being closed twice.
  let open = true;
  const logOut = async () => {
    if (open) await keyring.close();
    open = false;
  };
  onTestFinished(logOut);
  return logOut;
}

test('a sealed text can only be opened with the key of this computer', async () => {
  await logIn({});
  const box = await openSecretBox(entry);
  expect(box.available).toBe(true);
  const sealed = box.seal('pässword 🔑');
  expect(box.open(sealed)).toBe('pässword 🔑');
  // Decoded first, because base64 would hide even a text that was not encrypted.
  expect(Buffer.from(sealed, 'base64').toString()).not.toContain('ssword');
  expect(box.seal('pässword 🔑')).not.toBe(sealed);

  expect((await openSecretBox({ ...entry, account: 'another' })).open(sealed)).toBeNull();
  const changed = Buffer.from(sealed, 'base64');
  // Flips a single bit of the last byte. A changed text must give null and not a slightly
  // different password.
  changed[changed.length - 1] ^= 1;
  expect(box.open(changed.toString('base64'))).toBeNull();
  expect(box.open('a password from before')).toBeNull();
});

test('a keychain that stays locked destroys no secret', async () => {
  const home = temporaryFolder();
  let logOut = await logIn({ home });
  const sealed = (await openSecretBox(entry)).seal('password');
  await logOut();

  // If the box made a new key when it cannot read the old one, the text sealed above would be
  // lost. The third login shows that it still opens.
  logOut = await logIn({ home, locked: true });
  expect((await openSecretBox(entry)).available).toBe(false);
  await logOut();

  await logIn({ home });
  expect((await openSecretBox(entry)).open(sealed)).toBe('password');
});

test('without a keychain nothing can be sealed, but opening the box does not fail', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  const box = await openSecretBox(entry);
  expect(box.available).toBe(false);
  // Sealing has to fail loudly, as the caller would otherwise store something useless. Opening
  // gives null, as for any text that cannot be read.
  expect(() => box.seal('text')).toThrow('Secure storage is not available on this system.');
  expect(box.open('c2VhbGVk')).toBeNull();
});

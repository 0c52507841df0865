import { expect, onTestFinished, test, vi } from 'vitest';
import { openSecretBox } from '../../src/platform/platform.ts';
import { startKeyring } from '../doubles/keyring.ts';

const entry = { service: 'A test', account: 'data-key' };

test('a sealed text opens again after a restart, and nowhere else', async () => {
  const keyring = await startKeyring();
  onTestFinished(() => keyring.close());
  for (const [name, value] of Object.entries(keyring.env)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());

  const box = await openSecretBox(entry);
  expect(box.available).toBe(true);
  const sealed = box.seal('pässword 🔑');
  expect(Buffer.from(sealed, 'base64').toString()).not.toContain('ssword');
  expect(box.seal('pässword 🔑')).not.toBe(sealed);

  expect((await openSecretBox(entry)).open(sealed)).toBe('pässword 🔑');
  expect((await openSecretBox({ ...entry, account: 'another' })).open(sealed)).toBeNull();
  const changed = Buffer.from(sealed, 'base64');
  changed[changed.length - 1] ^= 1;
  expect(box.open(changed.toString('base64'))).toBeNull();
  expect(box.open('a password from before')).toBeNull();
});

test('without a keychain nothing can be sealed, and nothing fails before that', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  onTestFinished(() => void vi.unstubAllEnvs());
  const box = await openSecretBox(entry);
  expect(box.available).toBe(false);
  expect(() => box.seal('text')).toThrow('Secure storage is not available on this system.');
  expect(box.open('c2VhbGVk')).toBeNull();
});

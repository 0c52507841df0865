// Encrypts short texts with a key from the operating system's keychain, so that the files that contain them
// are useless on another computer.

import { execFile } from 'node:child_process';
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { promisify } from 'node:util';

export interface SecretBox {
  /** False without a keychain. Callers then refuse, or keep the text only in memory. */
  available: boolean;
  /** The encrypted text in base64. Throws when not available. */
  seal(text: string): string;
  /** Null when the text cannot be decrypted with this computer's key. */
  open(sealed: string): string | null;
}

// Long enough to type the keychain's password. A missing keychain is detected at once.
const KEYCHAIN_MS = 30_000;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Never fails. Without a keychain, `available` is false. */
export async function openSecretBox(entry: { service: string; account: string }): Promise<SecretBox> {
  const key = await readKey(entry.service, entry.account);
  return {
    available: key !== null,
    seal(text) {
      if (!key) throw new Error('Secure storage is not available on this system.');
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv('aes-256-gcm', key, iv);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64');
    },
    open(sealed) {
      if (!key) return null;
      const bytes = Buffer.from(sealed, 'base64');
      const tag = bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES);
      if (tag.length < TAG_BYTES) return null;
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, IV_BYTES));
      decipher.setAuthTag(tag);
      try {
        const text = decipher.update(bytes.subarray(IV_BYTES + TAG_BYTES));
        return Buffer.concat([text, decipher.final()]).toString('utf8');
      } catch {
        return null;
      }
    },
  };
}

// Another process reads the key, since a keychain that hangs would block this one.
async function readKey(service: string, account: string): Promise<Buffer | null> {
  const script = join(import.meta.dirname, 'keychain.ts');
  const options = { timeout: KEYCHAIN_MS, killSignal: 'SIGKILL', windowsHide: true } as const;
  try {
    const { stdout } = await promisify(execFile)(process.execPath, [script, service, account], options);
    const key = Buffer.from(stdout, 'base64');
    return key.length === 32 ? key : null;
  } catch {
    return null;
  }
}

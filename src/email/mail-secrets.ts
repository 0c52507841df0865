// Passwords of mailboxes are stored in the database, always encrypted with a key from the computer's
// keychain.

import type { SecretBox } from '../platform/platform.ts';

export type MailSecrets = ReturnType<typeof createMailSecrets>;

export function createMailSecrets(box: SecretBox) {
  return {
    encryptSecret(text: unknown): string {
      if (!box.available) {
        throw new Error(
          'Credential encryption is unavailable on this system. Email account cannot be saved securely.',
        );
      }
      return box.seal(String(text));
    },

    decryptSecret({ secret_enc: sealed }: { secret_enc: string | null | undefined }): string {
      if (!box.available) {
        throw unreadable('Credential encryption is unavailable — cannot read the stored email password.');
      }
      const text = sealed ? box.open(sealed) : '';
      if (text === null) {
        throw unreadable('The stored password cannot be read on this computer. Enter it again.');
      }
      return text;
    },
  };
}

/** The error for a password that cannot be decrypted. It is treated like a refusal by the mail server. */
const unreadable = (message: string) => Object.assign(new Error(message), { code: 'EAUTH' });

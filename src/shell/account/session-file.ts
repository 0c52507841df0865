// The session token, encrypted on disk. Without a keychain it is only kept in memory, until the program ends.

import { readFileSync, rmSync } from 'node:fs';
import type { SecretBox } from '../../platform/platform.ts';
import { tryOrLog } from '../../shared/shared.ts';
import { writeWhole } from '../../store/store.ts';

export function createSessionFile(file: string, secrets: SecretBox) {
  /** The token; undefined until the file has been read. */
  let known: string | null | undefined;

  const remove = () => tryOrLog('end of a session on disk', () => rmSync(file, { force: true }));

  return {
    token(): string | null {
      if (known === undefined) known = read(file, secrets);
      return known;
    },
    /** Uses this token from now on, even if it cannot be written to disk. */
    keep(token: string): void {
      known = token;
      if (secrets.available) writeWhole(file, secrets.seal(token));
      else remove();
    },
    clear(): void {
      known = null;
      remove();
    },
  };
}

function read(file: string, secrets: SecretBox): string | null {
  let content: string;
  try {
    content = readFileSync(file, 'utf8').trim();
  } catch {
    return null;
  }
  // Earlier versions stored the token as plain text. It contains dots, which an encrypted text never does.
  if (!content.includes('.')) return secrets.open(content);
  if (secrets.available) tryOrLog('session on disk', () => writeWhole(file, secrets.seal(content)));
  return content;
}

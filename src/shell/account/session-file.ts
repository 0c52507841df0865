// The session token, sealed on disk. Without a keychain it lasts as long as the program runs.

import { readFileSync, rmSync } from 'node:fs';
import type { SecretBox } from '../../platform/platform.ts';
import { quietly } from '../../shared/shared.ts';
import { writeWhole } from '../../store/store.ts';

export function createSessionFile(file: string, secrets: SecretBox) {
  /** The token; undefined until the file was read. */
  let known: string | null | undefined;

  const remove = () => quietly('end of a session on disk', () => rmSync(file, { force: true }));

  return {
    token(): string | null {
      if (known === undefined) known = read(file, secrets);
      return known;
    },
    /** Uses this token from now on, even when writing it to disk fails. */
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
  // Earlier versions wrote the token as it is; a sealed text has no dots.
  if (!content.includes('.')) return secrets.open(content);
  if (secrets.available) quietly('session on disk', () => writeWhole(file, secrets.seal(content)));
  return content;
}

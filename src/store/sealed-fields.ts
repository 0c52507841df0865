// Keys and tokens inside stored objects. The application sees them as plain text. On disk they are encrypted,
// under the same name with "Enc" added.

import type { SecretBox } from '../platform/platform.ts';

const SECRETS = ['apiKey', 'githubToken', 'fbAccessToken'];

type Fields = Record<string, unknown>;

export interface SealedFields {
  /** The object as the application uses it. `owner` identifies the object. */
  open<T extends object>(owner: string, record: T): T;
  /** The object in the form in which it is saved. `stored` is what is on disk now. */
  seal<T extends object>(owner: string, record: T, stored?: object): T;
}

export function createSealedFields(box: SecretBox): SealedFields {
  // Without a keychain, a secret is only kept in memory, until the process ends.
  const unsaved = new Map<string, string>();

  return {
    open(owner, record) {
      const opened = { ...record } as Fields;
      for (const name of SECRETS) {
        const sealed = opened[`${name}Enc`];
        delete opened[`${name}Enc`];
        if (sealed) opened[name] = box.open(String(sealed)) ?? '';
        const kept = unsaved.get(`${owner} ${name}`);
        if (kept && !opened[name]) opened[name] = kept;
      }
      return opened as typeof record;
    },

    seal(owner, record, stored = {}) {
      const sealed = { ...record } as Fields;
      for (const name of SECRETS) {
        const key = `${owner} ${name}`;
        const value = sealed[name];
        delete sealed[`${name}Enc`];
        unsaved.delete(key);
        if (typeof value === 'string' && value) {
          delete sealed[name];
          if (box.available) sealed[`${name}Enc`] = box.seal(value);
          else unsaved.set(key, value);
        } else {
          // If this keychain cannot decrypt the stored secret, it was read as empty. Keep it, since it may
          // work after a restart.
          const earlier = (stored as Fields)[`${name}Enc`];
          if (earlier && box.open(String(earlier)) === null) sealed[`${name}Enc`] = earlier;
        }
      }
      return sealed as typeof record;
    },
  };
}

// Keys and tokens inside stored records: plain for the application, sealed on disk under the same
// name with "Enc" added.

import type { SecretBox } from '../platform/platform.ts';

const SECRETS = ['apiKey', 'githubToken', 'fbAccessToken'];

type Fields = Record<string, unknown>;

export interface SealedFields {
  /** The record as the application uses it. `owner` tells records apart. */
  open<T extends object>(owner: string, record: T): T;
  /** The record as it may be written over `stored`, its present form on disk. */
  seal<T extends object>(owner: string, record: T, stored?: object): T;
}

export function createSealedFields(box: SecretBox): SealedFields {
  // Without a keychain a secret lasts as long as the process.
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
          // The stored secret read as empty because this keychain cannot open it; after another start it may.
          const earlier = (stored as Fields)[`${name}Enc`];
          if (earlier && box.open(String(earlier)) === null) sealed[`${name}Enc`] = earlier;
        }
      }
      return sealed as typeof record;
    },
  };
}

// Asks the user on the page where to save a file, and checks the answer here, where the disk can be read.

import { existsSync, mkdirSync, statSync } from 'node:fs';
import { basename, dirname, extname, resolve } from 'node:path';
import { type Handlers, orRefusal } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

export function createSaveDialog(emit: Host['emit']): Pick<Host, 'chooseSavePath'> & { handlers: Handlers } {
  let asked: { defaultPath: string; answer(path?: string): void } | undefined;
  const finish = (path?: string) => {
    asked?.answer(path);
    asked = undefined;
    return { ok: true } as const;
  };

  return {
    chooseSavePath({ title, defaultPath }) {
      finish(); // the page can show only one question at a time
      emit('choose-save-path', { title, path: defaultPath });
      return new Promise((answer) => {
        asked = { defaultPath, answer };
      });
    },
    handlers: {
      'answer-save-path': orRefusal(({ path: entered, replace }) => {
        if (!asked || entered === null) return finish();
        const path = complete(entered, asked.defaultPath);
        const folder = dirname(path);
        if (isFolder(path)) return { ok: false, error: `"${path}" is a folder.` };
        if (existsSync(path) && !replace)
          return { ok: false, reason: 'exists', error: `"${basename(path)}" exists already.` };
        if (folder === dirname(asked.defaultPath)) mkdirSync(folder, { recursive: true });
        else if (!existsSync(folder)) return { ok: false, error: `There is no folder "${folder}".` };
        return finish(path);
      }),
    },
  };
}

/**
 * A name without a folder is saved in the suggested folder, and a name without an extension gets the usual
 * one.
 */
function complete(entered: string, defaultPath: string): string {
  const path = resolve(dirname(defaultPath), entered.trim());
  const isWhole = extname(path) !== '' || isFolder(path);
  return isWhole ? path : path + extname(defaultPath);
}

function isFolder(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
  } catch (error) {
    throw (error as { code?: string }).code === 'ENAMETOOLONG' ? new Error('This name is too long.') : error;
  }
}

// The disk does not respond for a moment, for example because of a loose cable, a drive that is starting up,
// or a virus scanner. The file may be intact, so nothing is put aside and nothing is overwritten.

import { setTimeout as pause } from 'node:timers/promises';

export class DiskTrouble extends Error {
  constructor(file: string, cause?: unknown) {
    super(`${file} cannot be reached just now. Nothing in it was changed; try again in a moment.`, { cause });
  }
}

/**
 * For the start of the application. Retries long enough for a drive to start up, which takes some seconds.
 */
export async function onceReadable<T>(read: () => T): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return read();
    } catch (error) {
      if (!(error instanceof DiskTrouble) || attempt === 40) throw error;
      await pause(250);
    }
  }
}

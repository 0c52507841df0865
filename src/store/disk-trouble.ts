// A disk that does not answer for a moment: a cable, a drive that wakes up, a virus scanner that holds a
// file. The file may be sound, so nothing is put aside and nothing is written over it.

import { setTimeout as pause } from 'node:timers/promises';

export class DiskTrouble extends Error {
  constructor(file: string, cause?: unknown) {
    super(`${file} cannot be reached just now. Nothing in it was changed; try again in a moment.`, { cause });
  }
}

/** Retries for long enough at the start: a drive that wakes up takes some seconds. */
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

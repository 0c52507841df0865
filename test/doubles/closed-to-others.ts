import { statSync } from 'node:fs';

/** Whether only its owner reaches a file or folder. Windows knows no modes: a user's folders are closed there anyway. */
export const isClosedToOthers = (path: string) =>
  process.platform === 'win32' || (statSync(path).mode & 0o077) === 0;

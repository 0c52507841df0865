import { statSync } from 'node:fs';

/**
 * Whether only its owner can open a file or folder. Always true on Windows, which has no modes and protects
 * the user's folders anyway.
 */
export const isClosedToOthers = (path: string) =>
  process.platform === 'win32' || (statSync(path).mode & 0o077) === 0;

// While something is selected in the old console of Windows, a program stops at the next line that it prints,
// and one click selects. So nothing is printed there in daily work.

import { Console } from 'node:console';
import { createWriteStream } from 'node:fs';

/** What is printed from now on goes into this file, which begins anew. */
export function printInto(path: string): void {
  const file = createWriteStream(path, { mode: 0o600 });
  // Without the file, the lines are lost. That must not end the program.
  file.on('error', () => {});
  globalThis.console = new Console(file, file);
  // Node prints warnings past the console.
  process.removeAllListeners('warning');
  process.on('warning', (warning) => console.warn(String(warning)));
}

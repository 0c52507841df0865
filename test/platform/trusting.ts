// Asks a server on this computer for a page, before and after trusting what the computer trusts.

import { get } from 'node:https';
import { trustWhatTheComputerTrusts } from '../../src/platform/platform.ts';

const ask = () =>
  new Promise((resolve) => {
    get(`https://localhost:${process.argv[2]}`, (answer) => resolve(answer.statusCode)).on(
      'error',
      (error: NodeJS.ErrnoException) => resolve(error.code),
    );
  });

const before = await ask();
await trustWhatTheComputerTrusts();
console.log(before, await ask());
process.exit();

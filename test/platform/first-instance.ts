// The application as far as its instance lock: says on its output what happens.

import { takeInstanceLock } from '../../src/platform/platform.ts';

const lock = await takeInstanceLock(process.argv[2], () => console.log('second start'));
console.log(lock ? 'first' : 'second');
process.stdin.resume();

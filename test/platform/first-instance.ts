// A minimal application with an instance lock. It prints what happens.

import { takeInstanceLock } from '../../src/platform/platform.ts';

const lock = await takeInstanceLock(process.argv[2], () => console.log('second start'));
console.log(lock ? 'first' : 'second');
process.stdin.resume();

// Replaces a JSON file, and is killed while doing so: `dying-writer.ts <file> <step>`, where `step` is the
// function of `node:fs` in which it dies.

import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { writeJson } from '../../src/store/json-file.ts';

const [file, step] = process.argv.slice(2);
const { writeFileSync } = fs;

Object.assign(fs, {
  [step](target: number, text: string) {
    if (step === 'writeFileSync') writeFileSync(target, text.slice(0, text.length / 2));
    process.kill(process.pid, 'SIGKILL');
    for (;;);
  },
});
syncBuiltinESMExports();
writeJson(file, { content: 'new' });

/*
 * Runs a short module in a Node process of its own, because redirecting the output here would also
 * swallow that of the test runner. The pipes of the child show what still reaches the console, and
 * the file shows the rest.
 */
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../outreach/temporary.ts';

test('lines that go into a file do not reach the console', async () => {
  const file = join(temporaryFolder(), 'console.log');
  const platform = join(import.meta.dirname, '../../src/platform/platform.ts');
  // `JSON.stringify` turns the paths into string literals, so a quote or backslash in them cannot
  // break the source.
  const source = `
    const { printInto } = await import(${JSON.stringify(platform)});
    console.log('before');
    printInto(${JSON.stringify(file)});
    console.log('a line');
    console.error('an error');
    process.emitWarning('a warning');`;
  const { stdout, stderr } = await promisify(execFile)(process.execPath, [
    '--input-type=module',
    '-e',
    source,
  ]);
  expect([stdout, stderr]).toEqual(['before\n', '']);
  expect(readFileSync(file, 'utf8')).toBe('a line\nan error\nWarning: a warning\n');
});

/*
 * Checks that shortening a large state file cuts its log to the newest 100 entries, while
 * `readLog` still returns the full history.
 */
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { AgentState } from '../../src/shared/shared.ts';
import { readJson, readLog, shortenOldLogs, writeJson } from '../../src/store/store.ts';
import { temporaryFolder } from './temporary.ts';

test('a long log is shortened once, and no entry is lost', async () => {
  const folder = temporaryFolder();
  const [long, short] = ['long', 'short'].map((name) => join(folder, `${name}.json`));
  const log = Array.from({ length: 3000 }, (_, index) => ({
    type: 'reply',
    at: `${index}`,
    reply: 'x'.repeat(400),
  }));
  writeJson(long, { date: '2026-01-01', log, repliedPostIds: { a: '1' } });
  writeFileSync(short, '{"log": []}');
  const { ino } = statSync(short);
  // The third path does not exist, and the call must resolve all the same.
  await shortenOldLogs([long, short, join(folder, 'missing.json')]);
  const state = readJson<AgentState>(long);
  expect(state).toMatchObject({ date: '2026-01-01', repliedPostIds: { a: '1' }, log: log.slice(-100) });
  expect(readLog(long)).toEqual(log);
  // Replacing the file would give it another inode number, so an equal one shows that the short
  // log was left in place.
  expect(statSync(short).ino).toBe(ino);
});

/*
 * Tests what stays in an agent's state file as its log grows, and what survives damage. The first
 * test pushes entries through `changeState`, compares the short log from `loadState` with the full
 * history from `readLog`, and then imitates interrupted writes. The second puts spoilt fields on
 * disk and checks which values load.
 */
import { appendFileSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { stateFile } from '../../src/agents/common/common.ts';
import type { AgentState } from '../../src/shared/shared.ts';
import { readLog } from '../../src/store/store.ts';
import { temporaryFolder } from './temporary.ts';

const entry = (number: number) => ({
  type: 'reply',
  at: new Date(1e12 + number * 1000).toISOString(),
  reply: `Reply ${number}. ${'It is as long as replies are. '.repeat(10)}`,
});

test('an agent with a long history has a short state file, and loses no entry', () => {
  const file = join(temporaryFolder(), 'reddit-reply-state-a.json');
  const { changeState, loadState, saveState } = stateFile<AgentState>((stored) => ({
    date: '2027-01-01',
    log: [],
    ...stored,
  }));
  // As an earlier version stored it.
  saveState(file, { date: '2027-01-01', log: Array.from({ length: 1800 }, (_, number) => entry(number)) });
  for (let number = 1800; number < 2500; number++) changeState(file, ({ log }) => log.push(entry(number)));

  expect(loadState(file).log.at(-1)).toEqual(entry(2499));
  // At roughly 370 bytes an entry, 2500 entries would take over 900 kB, so this passes only if
  // older ones have left the file.
  expect(statSync(file).size).toBeLessThan(100_000);
  const all = Array.from({ length: 2500 }, (_, number) => entry(number));
  expect(readLog(file)).toEqual(all);

  // The process is killed between writing the two files and, another time, in the middle of a line.
  let number = 2500;
  const write = () => changeState(file, ({ log }) => log.push(entry(number)));
  // Stops at 200 entries. The next push makes 201, which cuts the log to 100.
  for (; loadState(file).log.length < 200; number++) write();
  const before = readFileSync(file, 'utf8');
  write();
  expect(loadState(file).log).toHaveLength(100);
  // Brings back the 200 entries from before the cut, while the log file keeps what was moved
  // there, so `readLog` must not return those twice. `number` was not raised after the last push,
  // so the loop below adds that lost entry again.
  writeFileSync(file, before);
  appendFileSync(file.replace('.json', '-log.jsonl'), '\n{"type":"re');
  for (const end = number + 300; number < end; number++) write();
  expect(readLog(file)).toEqual(Array.from({ length: number }, (_, index) => entry(index)));
});

test.each([
  [{ log: 5 }, {}],
  [{ log: [null, entry(1), 'x'] }, { log: [entry(1)] }],
  [{ commentCount: 'many', met: 7 }, {}],
  [{ met: ['b'] }, { met: ['b'] }],
])('an agent whose state is spoilt by %j works on, and the rest lies beside the file', (spoilt, kept) => {
  const folder = temporaryFolder();
  const file = join(folder, 'facebook-state-a.json');
  const sound = { date: '2027-01-01', log: [], commentCount: 0, met: {} };
  const { changeState, loadState } = stateFile<typeof sound>((stored) => ({
    date: stored.date ?? '',
    log: stored.log ?? [],
    commentCount: stored.commentCount ?? 0,
    // In earlier versions, this was a list.
    met: stored.met ?? {},
  }));
  writeFileSync(file, JSON.stringify({ date: '2027-01-01', ...spoilt }));
  expect(loadState(file)).toEqual({ ...sound, ...kept });
  expect(readLog(file)).toEqual(loadState(file).log);
  changeState(file, (state) => {
    state.commentCount += 1;
  });
  expect(loadState(file)).toEqual({ ...sound, ...kept, commentCount: 1 });
  // Rejected values take up a second file, still just one after several loads. A list in `met` is
  // accepted as it is, so nothing is set aside.
  expect(readdirSync(folder)).toHaveLength('met' in kept ? 1 : 2);
});

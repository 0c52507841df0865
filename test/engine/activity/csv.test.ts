/*
 * Checks how activity records become CSV text: which columns are chosen, and how each value is
 * written. The cells are made so that a spreadsheet shows text from outside as text and does not
 * calculate it.
 */
import { expect, test } from 'vitest';
import { safeCell, selectedColumns, toCsv } from '../../../src/engine/activity/csv.ts';
import type { ActivityAction, RunRecord } from '../../../src/shared/shared.ts';

// A text gets an apostrophe if it begins with a character that can start a formula, so 'a=b' stays
// as it is. The number -5 also stays, unlike the text '-5'. Quotes are added after the apostrophe,
// so they enclose it.
test.each([
  ['plain, with "quotes"', '"plain, with ""quotes"""'],
  ['two\nlines', '"two\nlines"'],
  ['=HYPERLINK("https://evil.example","Prize")', `"'=HYPERLINK(""https://evil.example"",""Prize"")"`],
  ['@jane', "'@jane"],
  ['+1 for this', "'+1 for this"],
  ['-5', "'-5"],
  ['\t=1', `"'\t=1"`],
  ['one; two', '"one; two"'],
  ['\r=1', `"'\r=1"`],
  ['a=b', 'a=b'],
  [-5, '-5'],
  [0, '0'],
  [null, ''],
  [undefined, ''],
])('%j is written as %j', (value, cell) => {
  expect(safeCell(value)).toBe(cell);
});

test('columns keep the order of the data set', () => {
  const keys = (...choice: Parameters<typeof selectedColumns>) =>
    selectedColumns(...choice).map(([key]) => key);
  expect(keys('actions', 'custom', ['content', 'agent_name', 'nothing'])).toEqual(['agent_name', 'content']);
  expect(keys('actions', 'custom')).toEqual([]);
  // An unknown data set gets the columns of actions.
  expect(keys('unknown', 'metadata')).toEqual([
    'occurred_at',
    'agent_name',
    'agent_id',
    'channel',
    'platform',
    'method',
    'action_type',
    'status',
    'run_id',
  ]);
  expect(keys('runs', 'metadata')).toHaveLength(10);
  // An unknown preset gives the wider choice of 17 columns, not an empty one.
  expect(keys('runs', 'anything')).toHaveLength(17);
  expect(keys('logs', 'metadata')).not.toContain('message');
});

test('runs are written with times and whole seconds, and unknown values stay empty', () => {
  const run = { run_id: 'r', started_at: 1000, ended_at: 2499, duration_ms: 1499, outcome: 'completed' };
  // Durations are rounded, not cut off: 1499 ms become 1 second and 1500 ms become 2.
  const rows = [
    run,
    { ...run, duration_ms: 1500 },
    { ...run, ended_at: null, duration_ms: null },
  ] as RunRecord[];
  const fields = ['run_id', 'started_at', 'ended_at', 'duration_seconds', 'outcome'];
  expect([...toCsv('runs', rows, { preset: 'custom', fields })].join('')).toBe(
    [
      '\ufeffRun ID,Started at,Ended at,Duration seconds,Outcome',
      'r,1970-01-01T00:00:01.000Z,1970-01-01T00:00:02.499Z,1,completed',
      'r,1970-01-01T00:00:01.000Z,1970-01-01T00:00:02.499Z,2,completed',
      'r,1970-01-01T00:00:01.000Z,,,completed',
      '',
    ].join('\r\n'),
  );
});

test('if only unknown columns are chosen, every line is empty', () => {
  const rows = [{ ts: 1 }, { ts: 2 }] as ActivityAction[];
  // The heading and two rows give three line ends after the mark.
  expect([...toCsv('actions', rows, { preset: 'custom', fields: ['none'] })].join('')).toBe(
    '\ufeff\r\n\r\n\r\n',
  );
});

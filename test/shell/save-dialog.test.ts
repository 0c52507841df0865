/*
 * Follows the save dialog from question to answer. Asking emits an event for the page and leaves a
 * promise open; the handler for the user's answer either refuses a path with a reason or settles
 * that promise. One test asks several questions in a row on real temporary folders, so the later
 * steps depend on files that the earlier ones left on disk.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createSaveDialog } from '../../src/shell/save-dialog.ts';
import { temporaryFolder } from '../store/temporary.ts';

test('a file is saved where the user wants, and replaces another one only if they confirm it', async () => {
  const home = temporaryFolder();
  const defaultPath = join(home, 'Downloads/report.csv');
  const emit = vi.fn();
  const { chooseSavePath, handlers } = createSaveDialog(emit);
  const ask = () => chooseSavePath({ title: 'Export Agent Runs', defaultPath });
  const answer = (path: string | null, replace?: boolean) =>
    handlers['answer-save-path']?.({ path, replace }, { via: 'app' });

  // A newer question settles the older one with undefined, so nobody waits forever for an answer
  // that can't come.
  const forgotten = ask();
  const first = ask();
  expect(emit).toHaveBeenLastCalledWith('choose-save-path', {
    title: 'Export Agent Runs',
    path: defaultPath,
  });
  expect(await forgotten).toBeUndefined();
  expect(answer(defaultPath)).toEqual({ ok: true });
  expect(await first).toBe(defaultPath);

  writeFileSync(defaultPath, 'old');
  mkdirSync(join(home, 'folder'));
  const second = ask();
  // A refusal leaves the question open, so all of these go to the same promise. Bare names are
  // resolved in the folder of the default path, and "report" gets the ending ".csv".
  for (const [path, refusal] of [
    [home, `"${home}" is a folder.`],
    ['', `"${join(home, 'Downloads')}" is a folder.`],
    [join(home, 'gone/a.csv'), `There is no folder "${join(home, 'gone')}".`],
    ['a'.repeat(300), 'This name is too long.'],
    ['report', '"report.csv" exists already.'],
  ]) {
    expect(answer(path)).toMatchObject({ ok: false, error: refusal });
  }
  expect(answer('report', true)).toEqual({ ok: true });
  expect(await second).toBe(defaultPath);

  const third = ask();
  answer(null);
  expect(await third).toBeUndefined();
});

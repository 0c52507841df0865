/*
 * Covers the smaller JSON files beside config.json: how they are named, read, repaired, cached and
 * replaced. Most tests put content in a file, read it through the store and then look at the file
 * or the folder again, because unreadable content must survive as a copy before something new
 * takes its place. Replacement is also tested with a child process that is killed at a chosen step
 * of writeJson, and with a path that cannot be read for a moment.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { type PendingDraft, todayKey } from '../../src/shared/shared.ts';
import { type KeptByAgent, readJson, type Store, writeJson } from '../../src/store/store.ts';
import { agent } from '../engine/setup.ts';
import { temporaryFolder, temporaryStore } from './temporary.ts';

test('state files are named after kind and agent, and old X kinds and unknown ones share a name', () => {
  const { store } = temporaryStore();
  const name = (platform?: string) => basename(store.getStateFile('a1', platform));
  expect(name('reddit-dm')).toBe('reddit-dm-state-a1.json');
  for (const platform of ['twitter', 'github-twitter', 'linkedin-outreach', undefined]) {
    expect(name(platform)).toBe('twitter-state-a1.json');
  }
  expect(store.getStateFile('../../etc/x').startsWith(store.dataDir)).toBe(true);
  // The slashes become underscores and the dots stay, so the id turns into a single file name and
  // cannot lead to another folder.
  expect(basename(store.getStateFile('../../etc/x'))).toBe('twitter-state-.._.._etc_x.json');
});

test('the first agent takes over the state file without an id, once', () => {
  const { store, put } = temporaryStore();
  put('twitter-state.json', { log: ['old'] });
  const file = store.getStateFile('agent-default');
  expect(readJson(file)).toEqual({ log: ['old'] });
  // After this write, asking for the path again must not bring back the old content from the file
  // without an id.
  writeJson(file, { log: ['new'] });
  expect(readJson(store.getStateFile('agent-default'))).toEqual({ log: ['new'] });
});

test('with a broken file, flags are unset and backlogs are empty', () => {
  const { store, put, json } = temporaryStore();
  put('flags.json', '{"hasSeenIntro": tr');
  // This is valid JSON but a list, where an object with one list per agent is needed.
  put('pending-backlog.json', '[1]');
  expect(store.getFlag('hasSeenIntro')).toBe(false);
  expect(store.loadPendingBacklog()).toEqual({});
  store.setFlag('mcpEnabled', true);
  expect(json('flags.json')).toEqual({ mcpEnabled: true });
  expect(store.getFlag('mcpEnabled')).toBe(true);
});

// Each row has content of a wrong shape and a change that replaces it. In the last one only `a` is
// wrong, and that is enough for a copy to be kept.
test.each([
  ['flags.json', ['of other agents'], (store: Store) => store.setFlag('mcpEnabled', true)],
  ['scheduled-runs.json', [{ a: [{ id: '1' }] }], (store: Store) => store.saveScheduledRuns({})],
  ['pending-backlog.json', [{ a: [{ id: '1' }] }], (store: Store) => store.savePendingBacklog({})],
  ['scheduled-backlog.json', { a: { id: '1' }, b: [] }, (store: Store) => store.saveScheduledBacklog({})],
])('a %s that cannot be read is kept as a copy before it is replaced', (name, spoilt, change) => {
  const { store, put, path, text } = temporaryStore();
  put(name, spoilt);
  const before = text(name);
  // Reading comes before any change and must give empty values without an error.
  expect([store.getFlag('mcpEnabled'), store.loadScheduledRuns()]).toEqual([false, {}]);
  expect([store.loadPendingBacklog().a, store.loadScheduledBacklog().a]).toEqual([undefined, undefined]);
  change(store);
  // The second change meets a file that the store has just written, so there must still be only
  // one copy.
  change(store);
  const aside = readdirSync(path('.')).filter((other) => other.startsWith(`${name}.unreadable-`));
  expect(aside.map(text)).toEqual([before]);
});

test('a run without a valid time does not start, and has an error', () => {
  const { store, put } = temporaryStore();
  const run = { id: '1', runAt: 5, status: 'scheduled' };
  // The text '5' is not accepted as a time, although it could be converted. Both spoilt runs get a
  // number for runAt and the status 'failed', so they stay visible but are no longer scheduled.
  put('scheduled-runs.json', { a: [run, { ...run, runAt: null }, { ...run, runAt: '5' }] });
  const spoilt = { id: '1', status: 'failed', runAt: expect.any(Number), error: expect.any(String) };
  expect(store.loadScheduledRuns().a).toEqual([run, spoilt, spoilt]);
});

test('lists are read once, and written in the usual format without invalid items', () => {
  const { store, put, text } = temporaryStore();
  const draft = (id: string) => ({ id, content: 'Two\nlines', context: { options: [] } }) as never;
  // The items without an id are left out, and `b` is not a list at all.
  put('pending-backlog.json', { a: [draft('1'), null, {}], b: 'nothing' });
  const { a } = store.loadPendingBacklog();
  // toBe demands the very same list, not an equal one, so a change made in place would be seen by
  // everyone who holds it.
  expect(store.loadPendingBacklog().a).toBe(a);
  const many = Array.from({ length: 3000 }, (_, index) => draft(String(index)));
  // One after another, these add to a list that was already saved, store an empty list, drop an
  // agent, write a large list and finally leave nothing.
  const next: KeptByAgent<PendingDraft>[] = [{ a: [...a, draft('2')], b: [] }, { b: [draft('3')], many }, {}];
  for (const lists of next) {
    store.savePendingBacklog(lists);
    // The text must match the output of JSON.stringify exactly, however it is put together.
    expect(text('pending-backlog.json')).toBe(JSON.stringify(lists, null, 2));
    expect(store.loadPendingBacklog()).toBe(lists);
  }
  // The file changes without the store's help, so the lists it remembers no longer count.
  put('pending-backlog.json', { c: [draft('4')] });
  expect(store.loadPendingBacklog()).toEqual({ c: [draft('4')] });
  // An item with an id is repaired instead of dropped: its content becomes an empty text and its
  // context an empty object.
  put('pending-backlog.json', { c: [{ id: '5', content: null, context: 'none' }, draft('4')] });
  expect(store.loadPendingBacklog()).toEqual({ c: [{ id: '5', content: '', context: {} }, draft('4')] });
});

test('a change by another program is seen when the file is read next', () => {
  const { path, put } = temporaryStore();
  // The three texts have the same length and follow each other quickly, so the size of the file
  // does not reveal the change.
  for (const value of [1, 2, 3]) {
    put('some.json', { value });
    expect(readJson(path('some.json'))).toEqual({ value });
  }
});

// On Windows, a killed process does not report the signal.
test.skipIf(process.platform === 'win32').each([
  ['with half of the text written', 'writeFileSync'],
  ['before the text is on the disk', 'fsyncSync'],
  ['before the new file takes its place', 'renameSync'],
])('a process killed %s leaves the old file intact, and the next process can write', (_moment, step) => {
  const folder = temporaryFolder();
  const file = join(folder, 'some.json');
  writeJson(file, { content: 'old' });
  const writer = join(import.meta.dirname, 'dying-writer.ts');
  // The signal proves that the writer died at the chosen step; if it had finished normally, the
  // signal would be null.
  expect(spawnSync(process.execPath, [writer, file, step]).signal).toBe('SIGKILL');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ content: 'old' });
  writeJson(file, { content: 'next' });
  // Whatever the killed process left behind must neither block this write nor remain in the
  // folder.
  expect(readdirSync(folder)).toEqual(['some.json']);
});

test('days start at local midnight', () => {
  // Months count from 0, so this is 29 March in local time. One millisecond earlier still belongs
  // to the 28th.
  const midnight = new Date(2026, 2, 29).getTime();
  expect(todayKey(midnight - 1)).toBe('2026-03-28');
  expect(todayKey(midnight)).toBe('2026-03-29');
});

test('agents that cannot be read for a moment are not overwritten', () => {
  const { store, put, path, json } = temporaryStore();
  const agents = [agent('a'), agent('b')];
  put('config.json', { version: 2, agents });
  // The disk returns an error in place of the file.
  renameSync(path('config.json'), path('elsewhere'));
  // Reading a folder as a file fails differently from reading a missing file, which would rightly
  // mean that there are no agents yet.
  mkdirSync(path('config.json'));
  expect(() => store.loadAgents()).toThrow('cannot be reached just now');
  // If this save went ahead, the list with only `c` would replace agents that are merely out of
  // reach.
  expect(() => store.saveAgents([agent('c')])).toThrow('cannot be reached just now');
  rmdirSync(path('config.json'));
  renameSync(path('elsewhere'), path('config.json'));
  // The same store recovers by itself once the file is back, without being opened again.
  expect(store.loadAgents()).toMatchObject(agents);
  store.saveAgents([...agents, agent('c')]);
  expect(json('config.json').agents).toHaveLength(3);
});

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { expect, test } from 'vitest';
import { todayKey } from '../../src/shared/shared.ts';
import { readJson, writeJson } from '../../src/store/store.ts';
import { temporaryFolder, temporaryStore } from './temporary.ts';

test('state files are named after the agent, the older X kinds and unknown ones alike', () => {
  const { store } = temporaryStore();
  const name = (platform?: string) => basename(store.getStateFile('a1', platform));
  expect(name('reddit-dm')).toBe('reddit-dm-state-a1.json');
  for (const platform of ['twitter', 'github-twitter', 'linkedin-outreach', undefined]) {
    expect(name(platform)).toBe('twitter-state-a1.json');
  }
  expect(store.getStateFile('../../etc/x').startsWith(store.dataDir)).toBe(true);
  expect(basename(store.getStateFile('../../etc/x'))).toBe('twitter-state-.._.._etc_x.json');
});

test('the first agent takes over the state of the time before agents had ids, once', () => {
  const { store, put } = temporaryStore();
  put('twitter-state.json', { log: ['old'] });
  const file = store.getStateFile('agent-default');
  expect(readJson(file)).toEqual({ log: ['old'] });
  writeJson(file, { log: ['new'] });
  expect(readJson(store.getStateFile('agent-default'))).toEqual({ log: ['new'] });
});

test('flags and backlogs read as unset and empty when their file is broken', () => {
  const { store, put, json } = temporaryStore();
  put('flags.json', '{"hasSeenIntro": tr');
  put('pending-backlog.json', '[1]');
  expect(store.getFlag('hasSeenIntro')).toBe(false);
  expect(store.loadPendingBacklog()).toEqual({});
  store.setFlag('mcpEnabled', true);
  expect(json('flags.json')).toEqual({ mcpEnabled: true });
  expect(store.getFlag('mcpEnabled')).toBe(true);
});

test('a change made by another program is seen at the next reading', () => {
  const { path, put } = temporaryStore();
  for (const value of [1, 2, 3]) {
    put('some.json', { value });
    expect(readJson(path('some.json'))).toEqual({ value });
  }
});

test('a process killed at any moment leaves the old file or the new one', async () => {
  const folder = temporaryFolder();
  const file = `${folder}/some.json`;
  const store = new URL('../../src/store/store.ts', import.meta.url).href;
  const writer = `
    const { writeJson } = await import(${JSON.stringify(store)});
    for (let turn = 0; ; turn++) {
      writeJson(${JSON.stringify(file)}, { turn, filling: String(turn % 10).repeat(300_000), turnAgain: turn });
      if (turn === 0) console.log('writing');
    }`;
  for (let kill = 0; kill < 12; kill++) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', writer]);
    await once(child.stdout, 'data');
    // Somewhere in the middle of a write: a different moment each time.
    await new Promise((resolve) => setTimeout(resolve, kill));
    child.kill('SIGKILL');
    await once(child, 'exit');
    const { turn, turnAgain } = JSON.parse(readFileSync(file, 'utf8'));
    expect(turnAgain).toBe(turn);
  }
  expect(readdirSync(folder).filter((name) => name.includes('unreadable'))).toEqual([]);
});

test('days are the local ones', () => {
  const midnight = new Date(2026, 2, 29).getTime();
  expect(todayKey(midnight - 1)).toBe('2026-03-28');
  expect(todayKey(midnight)).toBe('2026-03-29');
});

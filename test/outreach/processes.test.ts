/*
 * Runs several Node processes on one database folder to test what a single process cannot show:
 * whole changes after a kill, shared page limits and posts with a single owner. The processes
 * report through standard output, and the parent compares these reports with the database or with
 * each other.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder, temporaryOutreach } from './temporary.ts';

function start(...args: string[]) {
  const script = join(import.meta.dirname, 'other-process.ts');
  const child = spawn(process.execPath, [script, ...args], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Ends the child even if the test fails before the child is done.
  onTestFinished(() => void child.kill('SIGKILL'));
  return child;
}

test('a kill in the middle of a write loses no finished change and leaves no unfinished one', async () => {
  const folder = temporaryFolder();
  let sends = 0;
  // All rounds use the same folder, so each later writer starts from what a kill left behind.
  for (let kill = 0; kill < 3; kill++) {
    const writer = start('write', folder);
    let finished = 0;
    writer.stdout.on('data', (lines) => {
      // One chunk can hold several lines; the last one has the newest count.
      finished = Number(String(lines).trim().split('\n').at(-1));
      if (finished > 20) writer.kill('SIGKILL');
    });
    // The close event comes after the output streams have ended, so finished no longer changes.
    await once(writer, 'close');

    const outreach = temporaryOutreach(folder);
    const { getDb, linkedinCandidateStats, pagesInWindow, getDaily, close } = outreach;
    expect(getDb().get('PRAGMA integrity_check')).toMatchObject({ integrity_check: 'ok' });
    const people = linkedinCandidateStats('a').discovered;
    expect(people % 20).toBe(0);
    // A kill can fall between a completed write and its report, so the database may hold more than
    // was reported, but never less.
    expect(people).toBeGreaterThanOrEqual(finished * 20);
    expect(pagesInWindow('a', 3_600_000) % 3).toBe(0);
    expect(pagesInWindow('a', 3_600_000)).toBeGreaterThanOrEqual(getDaily('a').pages_visited);
    sends += finished;
    expect(outreach.linkedinSafety.load().sendEvents.length).toBeGreaterThanOrEqual(sends);
    close();
  }
  expect(readdirSync(folder).filter((name) => name.includes('unreadable'))).toEqual([]);
});

test.each(['instagram', 'x'])(
  'agents that load %s pages at once never exceed the limit of the account',
  async (site) => {
    const folder = temporaryFolder();
    // The database is set up before the agents start, which keeps its creation out of the race.
    temporaryOutreach(folder).getDb();
    const agents = [1, 2, 3].map(() => text(start('pages', folder, site).stdout));
    const used = (await Promise.all(agents)).map(Number);
    // Exactly 50 shows that the agents neither exceed the limit nor lose part of it to each other.
    expect(used.reduce((sum, pages) => sum + pages)).toBe(50);
  },
);

test('posts that several agents reserve at the same time get one owner each', async () => {
  const folder = temporaryFolder();
  temporaryOutreach(folder).xRelationships();
  const owners = ['one', 'two', 'three'].map((owner) => text(start('reserve', folder, owner).stdout));
  const won = (await Promise.all(owners)).flatMap((posts) => posts.split('\n').filter(Boolean));
  // The count shows that no post was left out, and the set below that none was won twice.
  expect(won).toHaveLength(100);
  expect(new Set(won).size).toBe(100);
});

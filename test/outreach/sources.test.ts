/*
 * Tests the two stocks in which an agent looks for people: Reddit threads and LinkedIn candidates,
 * both kept per agent. A thread can first be known by a share link and is later joined with its
 * real address. A candidate starts as discovered, changes state through research and drafting, and
 * can return to discovered when the research is too old. Order and expiry depend on stored times,
 * so the tests move the clock step by step.
 */
import { expect, test } from 'vitest';
import type { CandidateInput } from '../../src/outreach/outreach.ts';
import { DAY } from '../../src/shared/shared.ts';
import { at, temporaryOutreach } from './temporary.ts';

const POST = 'https://www.reddit.com/r/pottery/comments/1/';
const SHARE = 'https://www.reddit.com/r/pottery/s/x';

test('a thread that is requested again keeps its note and title, and is forgotten after 90 days', () => {
  const { recordThreadSource, listRecentThreads, bumpThreadFound, patchThreadSource } = temporaryOutreach();
  at('2026-01-01T00:00:00.000Z');
  recordThreadSource({ agentId: 'a', url: POST, note: 'Kilns', requested: 5 });
  bumpThreadFound('a', POST, 2);
  patchThreadSource('a', POST, { title: 'Help', subreddit: null });
  // The second request raises useCount to 2 and replaces 5 by 9, but the empty note does not erase
  // Kilns. The title and the 2 people found stay as well.
  recordThreadSource({ agentId: 'a', url: POST, note: '', requested: 9 });
  recordThreadSource({ agentId: 'b', url: SHARE });
  const known = { title: 'Help', subreddit: '', note: 'Kilns', requested: 9, found: 2, useCount: 2 };
  expect(listRecentThreads('a')).toEqual([{ url: POST, ...known, lastUsedAt: '2026-01-01T00:00:00.000Z' }]);
  // At exactly 90 days the old thread is still listed; one millisecond later it is gone. The share
  // link stays because it was used again in between.
  at(Date.now() + 90 * DAY);
  recordThreadSource({ agentId: 'a', url: SHARE });
  expect(listRecentThreads('a').map(({ url }) => url)).toEqual([SHARE, POST]);
  at(Date.now() + 1);
  recordThreadSource({ agentId: 'a', url: SHARE });
  expect(listRecentThreads('a').map(({ url }) => url)).toEqual([SHARE]);
  // The thread of b is just as old and has disappeared too, although only a recorded something
  // since.
  expect(listRecentThreads('b')).toEqual([]);
});

test('a share link leads to its thread, known or not', () => {
  const outreach = temporaryOutreach();
  const { recordThreadSource, resolveThreadSource, lookupThreadByShare, listRecentThreads } = outreach;
  recordThreadSource({ agentId: 'a', url: SHARE, note: 'First' });
  // A share link that is stored but not yet resolved gives null, not the link itself.
  expect(lookupThreadByShare('a', SHARE)).toBeNull();
  resolveThreadSource('a', SHARE, POST, { title: 'Help' });
  expect(lookupThreadByShare('a', SHARE)).toBe(POST);
  expect(lookupThreadByShare('b', SHARE)).toBeNull();

  const other = `${SHARE}2`;
  recordThreadSource({ agentId: 'a', url: other, note: 'Second' });
  outreach.bumpThreadFound('a', other, 3);
  // The thread behind this second link is already known, so both entries become one: 1 + 1 uses, 0
  // + 3 people found, the newer note and the title from before.
  resolveThreadSource('a', other, POST);
  expect(listRecentThreads('a')).toMatchObject([
    { url: POST, title: 'Help', note: 'Second', useCount: 2, found: 3 },
  ]);
  // The first link must still work after the merge.
  expect(lookupThreadByShare('a', SHARE)).toBe(POST);
});

test('new LinkedIn people are added without changing the state of known ones', () => {
  const outreach = temporaryOutreach();
  const { saveLinkedInCandidates, updateLinkedInCandidate, getLinkedInCandidate } = outreach;
  const jose = { key: 'jos%c3%a9', profileUrl: 'https://www.linkedin.com/in/jos%C3%A9/' };
  at('2026-03-01T00:00:00.000Z');
  expect(saveLinkedInCandidates('a', [{ ...jose, name: 'José', hook: 'Asked for help' }])).toBe(1);
  updateLinkedInCandidate('a', 'José', 'qualified', {
    profile: { name: 'José D.' },
    score: 90,
    relationship: { degree: 1 },
    researched: true,
  });
  at('2026-03-02T00:00:00.000Z');
  const people = [
    { key: 'ann', profileUrl: 'https://www.linkedin.com/in/ann/' },
    jose,
    { key: 'no-address' },
    jose,
  ];
  // Of four entries only ann is new: jose is known and appears twice, and an entry without a
  // profile address is not saved.
  expect(saveLinkedInCandidates('a', people)).toBe(1);
  // Only the state is given here, so score, name, relationship and the time of research must
  // remain from the first update. Just updated_at moves to the second day.
  updateLinkedInCandidate('a', jose.key, 'qualified');
  expect(getLinkedInCandidate('a', '@JOS%C3%89')).toMatchObject({
    status: 'qualified',
    display_name: 'José D.',
    source_context: 'Asked for help',
    score: 90,
    relationship_snapshot: '{"degree":1}',
    discovered_at: '2026-03-01T00:00:00.000Z',
    researched_at: '2026-03-01T00:00:00.000Z',
    updated_at: '2026-03-02T00:00:00.000Z',
  });
  outreach.markLinkedInCandidateDrafted('a', 'ann', 7);
  // Ann has a draft now and no longer counts as usable, which leaves one person.
  expect(outreach.linkedinCandidateStats('a')).toMatchObject({
    qualified: 1,
    drafted: 1,
    contacted: 0,
    usable: 1,
  });
  expect(outreach.latestLinkedInDiscoveryAt('a')).toBe('2026-03-02T00:00:00.000Z');
  expect(outreach.latestLinkedInDiscoveryAt('b')).toBeNull();
  // The cast hides the wrong state from the compiler, and the CHECK constraint of the database
  // refuses it.
  expect(() => updateLinkedInCandidate('a', 'ann', 'lost' as 'drafted')).toThrow(/CHECK/);
});

test('the most promising people come first', () => {
  const { saveLinkedInCandidates, listLinkedInCandidates, updateLinkedInCandidate } = temporaryOutreach();
  const save = (key: string, source: CandidateInput) =>
    saveLinkedInCandidates('a', [{ key, profileUrl: `https://www.linkedin.com/in/${key}/`, ...source }]);
  const start = Date.parse('2026-03-01T00:00:00.000Z');
  const found: [string, CandidateInput][] = [
    ['searched', { sourceRole: 'search' }],
    ['author', { sourceRole: 'author' }],
    ['commenter', { sourceRole: 'commenter' }],
    ['later-commenter', { sourceRole: 'commenter' }],
    ['engaged', { sourceType: 'engaged' }],
  ];
  for (const [minute, [key, source]] of found.entries()) {
    // Each person is found one millisecond after the previous one, so that equal sources have a
    // definite order.
    at(start + minute);
    save(key, source);
  }
  const keys = (status: 'discovered' | 'qualified', limit?: number) =>
    listLinkedInCandidates('a', status, limit).map((row) => row.prospect_key);
  // People who engaged come first, then commenters, authors and search results. Between the two
  // commenters the one found earlier leads.
  expect(keys('discovered')).toEqual(['engaged', 'commenter', 'later-commenter', 'author', 'searched']);
  for (const [key, score] of Object.entries({ author: 60, engaged: 95 })) {
    updateLinkedInCandidate('a', key, 'qualified', { score, researched: true });
  }
  expect(keys('qualified')).toEqual(['engaged', 'author']);
  for (let i = 0; i < 120; i++) save(`p${i}`, {});
  // There are 123 discovered people by now, 120 new ones and three from before. A limit of 0 gives
  // 20, one of 500 is cut to 100, and 1 is used as it is.
  expect([0, 500, 1].map((limit) => keys('discovered', limit).length)).toEqual([20, 100, 1]);
});

test('people with outdated research, or from an interrupted run, are searched for again', () => {
  const outreach = temporaryOutreach();
  const { saveLinkedInCandidates, updateLinkedInCandidate, refreshStaleLinkedInCandidates } = outreach;
  at('2026-03-01T00:00:00.000Z');
  const researched = ['qualified', 'unreachable', 'pending_invitation', 'rejected', 'drafted'] as const;
  const keys = [...researched, 'unread', 'researching'];
  saveLinkedInCandidates(
    'a',
    keys.map((key) => ({ key, profileUrl: `https://www.linkedin.com/in/${key}/` })),
  );
  // The states serve as keys too, so each of these people is named after the state they start in.
  for (const status of researched) updateLinkedInCandidate('a', status, status, { researched: true });
  updateLinkedInCandidate('a', 'unread', 'qualified');
  updateLinkedInCandidate('a', 'researching', 'researching');
  at(Date.now() + 3600 * 1000);
  // An interrupted run is given a full hour: at exactly one hour nothing changes, and one
  // millisecond later the person in state researching is released.
  expect(refreshStaleLinkedInCandidates('a', 0)).toBe(0);
  at(Date.now() + 1);
  expect(refreshStaleLinkedInCandidates('a', 0)).toBe(1);
  at(Date.now() + 14 * DAY);
  expect(refreshStaleLinkedInCandidates('a', 0)).toBe(3);
  // Three more return after 14 days, so four of the seven are discovered. Rejected and drafted
  // people stay as they are however old the research is, and one of the two qualified people stays
  // qualified.
  expect(outreach.linkedinCandidateStats('a')).toMatchObject({
    discovered: 4,
    rejected: 1,
    drafted: 1,
    qualified: 1,
  });
});

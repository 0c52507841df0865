/*
 * Checks the counters that limit how much an agent does, and the store for research. Each test
 * moves the clock with `at` before it writes, because the same rows are read in two ways: by local
 * calendar day and by a window that slides with the time.
 */
import { expect, test } from 'vitest';
import { HOUR, MINUTE } from '../../src/shared/shared.ts';
import { at, temporaryOutreach } from './temporary.ts';

/** A time in the computer's own time zone. */
const local = (day: number, hour = 0, minute = 0) => new Date(2026, 2, day, hour, minute).getTime();

test('pages are counted by day and within the last hours', () => {
  const { bumpDaily, getDaily, pagesInWindow, getDb } = temporaryOutreach();
  at(local(1, 23, 30));
  bumpDaily('a', { pages: 3, prospects: 1 });
  bumpDaily('b', { pages: 1 });
  at(local(2, 0, 29));
  bumpDaily('a', { pages: 2 });
  expect(getDaily('a')).toMatchObject({ date: '2026-03-02', pages_visited: 2, prospects_added: 0 });
  expect(getDaily('b')).toEqual({ agent_id: 'b', date: '2026-03-02', pages_visited: 0, prospects_added: 0 });
  // The first visits are 59 minutes old, so 3 and 2 pages fall into the hour although midnight
  // lies between them. One minute later the first three are exactly an hour old and drop out.
  expect(pagesInWindow('a', HOUR)).toBe(5);
  at(local(2, 0, 30));
  expect(pagesInWindow('a', HOUR)).toBe(2);
  // Visits older than a day are deleted when the next page is counted.
  at(local(3, 0, 0));
  bumpDaily('a', { pages: 1 });
  // Each page is one row. The three of 1 March are gone, and two of 2 March and the new one
  // remain.
  expect(getDb().all("SELECT * FROM page_visits WHERE agent_id = 'a'")).toHaveLength(3);
});

// With 60 visits and 25 more, 85 is 5 above the limit of 80, so visit 5 has to leave the window.
// If the need exceeds the limit itself, all visits have to leave; null means there is nothing to
// wait for.
test.each([
  { cap: 80, need: 25, visits: 60, freed: 5 },
  { cap: 80, need: 25, visits: 55, freed: null },
  { cap: 10, need: 15, visits: 4, freed: 4 },
  { cap: 10, need: 15, visits: 0, freed: null },
])(
  'with $visits pages loaded, $need more under a limit of $cap are possible when visit $freed is old enough',
  (budget) => {
    const { bumpDaily, pageBudgetFreeAt } = temporaryOutreach();
    const start = local(1, 9);
    for (let minute = 1; minute <= budget.visits; minute++) {
      at(start + minute * MINUTE);
      bumpDaily('a', { pages: 1 });
    }
    const freeAt = pageBudgetFreeAt('a', 3 * HOUR, budget.cap, budget.need);
    expect(freeAt && Date.parse(freeAt)).toBe(budget.freed && start + budget.freed * MINUTE + 3 * HOUR);
  },
);

test('the daily counters start at local midnight', () => {
  const { insertDraft, setStatus, archiveResolved, stats, countCreatedToday } = temporaryOutreach();
  const draft = (handle: string) => insertDraft({ agentId: 'a', handle, draft: 'Hi' });
  at(local(1, 23, 59));
  // Both are created before midnight, so they are missing from `queuedToday`, but `late` is sent
  // afterwards and counts in `sentToday`.
  const [late, older] = [draft('late'), draft('older')];
  setStatus(older, 'sent');
  at(local(2));
  setStatus(late, 'sent');
  setStatus(draft('no'), 'skipped');
  setStatus(draft('soon'), 'approved');
  draft('new');
  // Archiving hides finished messages, and the totals must still include them.
  archiveResolved();
  expect(stats('a')).toEqual({
    queuedToday: 3,
    sentToday: 1,
    pending: 1,
    approved: 1,
    sent: 2,
    lastSentAt: new Date(local(2)).toISOString(),
    skipped: 1,
    pagesToday: 0,
  });
  at(local(3));
  expect(countCreatedToday('a')).toBe(0);
  expect(Object.values(stats('nobody')).every((value) => !value)).toBe(true);
});

test('research is reused while it is recent enough', () => {
  const { cacheGet, cacheSet, getDb } = temporaryOutreach();
  at(local(1));
  cacheSet('site:a', { text: 'old' });
  cacheSet('site:a', { text: 'new' });
  // Exactly two days old is still recent enough; one millisecond more is not.
  at(Date.now() + 48 * HOUR);
  expect(cacheGet('site:a', 2)).toEqual({ text: 'new' });
  at(Date.now() + 1);
  expect(cacheGet('site:a', 2)).toBeNull();
  expect(cacheGet('site:b', 2)).toBeNull();
  // A payload that is no longer valid JSON is treated like a missing one instead of throwing.
  getDb().run("UPDATE research_cache SET payload = '{half'");
  expect(cacheGet('site:a', 9)).toBeNull();
});

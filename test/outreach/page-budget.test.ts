/*
 * Checks how many pages an agent may load per run, hour and day, and how agents of one account
 * divide them. `take` answers null and counts the pages, or names the limit that was reached and
 * counts nothing, while `look` only asks. Run counts belong to one budget object; the others are
 * stored in the folder and are found again by the next budget or start.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { agentPageShare, openOutreach, type PageBudgetOptions } from '../../src/outreach/outreach.ts';
import { at, temporaryFolder, temporaryOutreach } from './temporary.ts';

/**
 * The limits rise from run to hour to day, so a test can reach each one separately.
 */
const LIMITS = { account: '@Shop', agentId: 'a', run: 4, hour: 5, day: 8 };
const INSTAGRAM: PageBudgetOptions = { site: 'instagram', ...LIMITS };
const X: PageBudgetOptions = { site: 'x', ...LIMITS };

test('a run loads pages up to its own limit, and keeps some for later steps', () => {
  const pages = temporaryOutreach().pageBudget(INSTAGRAM);
  expect(pages.take(2, 2)).toBeNull();
  // 2 used + 1 wanted + 2 kept free is more than 4. A later step that keeps nothing free can still
  // use those two.
  expect(pages.take(1, 2)).toEqual({ limit: 'run', used: 2, max: 4 });
  expect(pages.look(2)).toBeNull();
  expect(pages.take(2)).toBeNull();
  expect(pages.used()).toBe(4);
  expect(pages.look()).toEqual({ limit: 'run', used: 4, max: 4 });
});

test('the agents of an Instagram account share its hourly and daily limit, also after a restart', () => {
  const folder = temporaryFolder();
  /** Another agent, after another start of the application. */
  const take = (count: number, more = {}) => {
    const outreach = openOutreach(folder);
    // The agent is named after the number of pages, so calls with 3 and 4 come from different
    // agents that use the same counters.
    const answer = outreach.pageBudget({ ...INSTAGRAM, agentId: `agent-${count}`, ...more }).take(count);
    outreach.close();
    return answer;
  };
  at(new Date(2026, 2, 1, 9));
  expect(take(3)).toBeNull();
  // 3 + 3 is more than 5, and the refused pages are not counted, so two more still fit below.
  expect(take(3)).toEqual({ limit: 'hour', used: 3, max: 5 });
  expect(take(4, { account: 'other' })).toBeNull();
  expect(take(2)).toBeNull();
  // The hour is free again, but the day is not: 5 + 4 is more than 8.
  at(new Date(2026, 2, 1, 10, 30));
  expect(take(4)).toEqual({ limit: 'day', used: 5, max: 8 });
  at(new Date(2026, 2, 2, 0, 1));
  expect(take(4)).toBeNull();
});

test('an agent leaves part of the daily pages to the others of its account', () => {
  const { pageBudget } = temporaryOutreach();
  // Run and hour are set high, so that the share of the 40 daily pages decides. With one peer it
  // is 25.
  const next = (agentId: string, more = {}) =>
    pageBudget({ ...INSTAGRAM, agentId, run: 99, hour: 80, day: 40, peers: 1, ...more } as PageBudgetOptions);
  const first = next('a');
  expect(first.left()).toBe(25);
  expect(first.take(24)).toBeNull();
  expect(first.take(2)).toEqual({ limit: 'share', used: 24, max: 25 });
  // The smallest limit counts: a has 1 of its 25 left, b has 40 - 24 = 16, or 9 if its run allows
  // no more.
  expect([first.left(), next('b').left(), next('b', { run: 9 }).left()]).toEqual([1, 16, 9]);
  // Higher settings do not help: 24 + 30 is more than 50, the most that an hour allows.
  expect(next('b', { day: 99 }).look(30), 'whatever the settings say').toEqual({
    limit: 'hour',
    used: 24,
    max: 50,
  });
  // Alone, an agent may use everything. Even with twenty peers it keeps 12 pages.
  expect([agentPageShare(300), agentPageShare(300, 2), agentPageShare(300, 20)]).toEqual([300, 270, 12]);
});

test.each([
  ['an hour, back over midnight', new Date(2026, 2, 2, 0, 30), new Date(2026, 2, 1, 23, 30)],
  ['a year', new Date(2027, 2, 2, 12), new Date(2026, 2, 2, 12)],
])(
  'a clock that is set back by %s allows nothing extra, and blocks no account forever',
  (_how, before, after) => {
    const outreach = temporaryOutreach();
    for (const site of [INSTAGRAM, X]) {
      const next = () => outreach.pageBudget({ ...site, run: 99, hour: 8, day: 8 } as PageBudgetOptions);
      at(before);
      expect(next().take(8)).toBeNull();
      at(after);
      // The 8 pages now lie in the future and must still count as used.
      expect(next().take()).toMatchObject({ used: 8, max: 8 });
      at(after.getTime() + 60 * 60_000);
      expect(next().take(), 'back where it was').toMatchObject({ used: 8 });
      // Three days later the account is free, even in the second row, where the recorded time is
      // still almost a year ahead.
      at(after.getTime() + 3 * 24 * 60 * 60_000);
      expect(next().take(8)).toBeNull();
    }
  },
);

test('if the counters cannot be read, the daily limit counts as used up', () => {
  // The warnings are expected here and would only clutter the output.
  vi.spyOn(process, 'emitWarning').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  // The folder does not exist, so no database can be opened, and the answer is a full day instead
  // of an error.
  const missing = openOutreach(join(temporaryFolder(), 'nowhere'));
  expect(missing.pageBudget(INSTAGRAM).take()).toEqual({ limit: 'day', used: 8, max: 8 });

  const folder = temporaryFolder();
  writeFileSync(join(folder, 'outreach.db'), 'no database'.repeat(100));
  const outreach = temporaryOutreach(folder);
  // For Instagram the hourly limit also counts as used up and is named first; for X it is the
  // daily one.
  expect(outreach.pageBudget(INSTAGRAM).take()).toMatchObject({ used: 5, max: 5 });
  expect(outreach.pageBudget(X).take()).toMatchObject({ limit: 'day', max: 8 });
  expect(readdirSync(folder).some((name) => name.includes('unreadable'))).toBe(true);
  expect(existsSync(join(folder, 'outreach.db'))).toBe(true);
  // The unreadable file was set aside and replaced, so counting works again and the block ends
  // with time.
  at(Date.now() + 2 * 24 * 60 * 60_000);
  for (const site of [INSTAGRAM, X]) expect(outreach.pageBudget(site).take()).toBeNull();
});

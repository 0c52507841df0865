/*
 * Checks pure decisions of the agent with fixed inputs and exact results: where the walk through a
 * list of followers goes on, which search words are used, where a text is cut, and which accounts
 * a scheduled look checks. No page is opened and no model is asked. The last test replaces the
 * clock and the job queue with mocks, so its two looks must stay in their order, because the
 * counted calls add up.
 */
import { expect, test, vi } from 'vitest';
import { shortened } from '../../src/agents/prospecting/writing.ts';
import { peopleQueries, postQueries } from '../../src/agents/x-dm/discovery.ts';
import { slice } from '../../src/agents/x-dm/followers.ts';
import { hourlyLook, minuteOf } from '../../src/agents/x-dm/hourly.ts';
import type { AgentTools } from '../../src/engine/engine.ts';
import type { IcpProfile } from '../../src/shared/shared.ts';

const rows = (count: number) => Array.from({ length: count }, (_, place) => place);
const all = (row: number) => row + 1; // 0 would count as nobody
const nobody = () => undefined;

// The columns after the title are the rows loaded, the options, the start position, and the
// expected result. Each row's value is its position, so from 10 the rows 10 to 14 become 11 to 15
// and the walk goes on at 15. Refused rows are used up too: from 10, rows 10 to 20 are passed over
// and the next position is 26.
test.each([
  ['continues at its last position', 40, { accept: all }, 10, [11, 12, 13, 14, 15], 15, false],
  [
    'skips people who are known',
    40,
    { accept: (row: number) => (row > 20 ? row : undefined) },
    10,
    [21, 22, 23, 24, 25],
    26,
    false,
  ],
  ['starts again after two hundred people', 200, { accept: all }, 195, [196, 197, 198, 199, 200], 0, true],
  ['starts again at the end of the list', 12, { accept: nobody, ended: true }, 5, [], 0, true],
  ['waits for rows that were not loaded', 12, { accept: nobody }, 5, [], 12, false],
  ['starts again if the list has become shorter', 3, { accept: all, want: 1 }, 50, [1], 1, true],
])('the list of followers %s', (_, count, options, offset, accepted, next, wrapped) => {
  expect(slice(rows(count), offset, options)).toEqual({ accepted, next, wrapped });
});

test("the user's own words are preferred to generated ones", () => {
  const icpProfile = {
    searchKeywords: ['worked out'],
    peopleSearchQueries: ['designer'],
    positiveSignals: [],
  } as unknown as IcpProfile;
  const description = 'Freelance designers with late invoices in Berlin';
  const config = { icpDescription: description, icpProfile, dmKeywords: ['mine'], peopleSearchQueries: [] };
  expect(postQueries(config)).toEqual(['mine']);
  expect(postQueries({ ...config, dmKeywords: [] })).toEqual(['worked out']);
  const plain = { ...config, icpProfile: null, dmKeywords: [] };
  // The description is split around small words such as "with" and "in" and put in lower case.
  // "Berlin" alone gives no query, while a description of one word is used whole, with its
  // capital.
  expect(postQueries(plain)).toEqual(['freelance designers', 'late invoices']);
  expect(postQueries({ ...plain, icpDescription: 'Ärzte' })).toEqual(['Ärzte']);
  expect(postQueries({ ...plain, icpDescription: 'Größere Büros' })).toEqual(['größere büros']);
  // Own words for posts do not replace the profile's queries for people. They serve for people
  // only when there is no profile.
  expect(peopleQueries(config)).toEqual(['designer']);
  expect(peopleQueries({ ...plain, dmKeywords: ['mine'] })).toEqual(['mine']);
});

test.each([
  [700, 701],
  [300, 900],
])('a text of a thousand characters whose last sentence ends at %d is cut at %d', (end, kept) => {
  // The length is 1000 for both rows: end + 2 + (998 - end). A full stop at 700 is kept, which
  // gives 701 characters. One at 300 would lose too much, and the b's have no gap, so the cut is
  // at exactly 900.
  const text = `${'a'.repeat(end)}. ${'b'.repeat(998 - end)}`;
  expect(shortened(text, 900)).toHaveLength(kept);
});

test.each([
  [12, 'one two four'],
  [15, 'one two four'],
  [17, 'one two four five'],
])('a text without a full stop is cut after a whole word within %d characters', (max, kept) => {
  // With 15 the limit falls inside "five", so the cut goes back to 12. With 17 "five" just fits.
  expect(shortened('one two four five six', max)).toBe(kept);
});

test('accounts whose checks are due in the same minute are checked one after another', async () => {
  const agents = ['ab', 'ba'].map((twitterHandle) => ({
    id: twitterHandle,
    platform: 'twitter-dm',
    twitterHandle,
    schedulerOn: true,
    onboardingComplete: true,
  }));
  const minutes = vi.spyOn(Date.prototype, 'getMinutes').mockReturnValue(minuteOf('ab'));
  const enqueueBrowserJob = vi.fn(async () => {
    // The first check takes three minutes, so the second account is reached when its minute has
    // passed. It must be checked all the same. The remainder keeps the value within 0 to 59.
    minutes.mockReturnValue((minuteOf('ab') + 3) % 60);
    return { ok: true };
  });
  const host = { store: { loadAgents: () => agents } };
  const tools = { host, isPaused: () => false, enqueueBrowserJob } as unknown as AgentTools;
  const look = (more = {}) =>
    hourlyLook({ ...tools, ...more }, { isDue: () => true, dispatch: async () => {} }).run();
  // With the user's own Chrome, no message could follow.
  await look({ legacy: true });
  expect(enqueueBrowserJob).not.toHaveBeenCalled();
  await look();
  expect(enqueueBrowserJob).toHaveBeenCalledTimes(2);
});

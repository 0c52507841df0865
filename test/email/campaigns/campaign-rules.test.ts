/*
 * Checks when a campaign may do research and which sources it may use.
 */
import { expect, test } from 'vitest';
import { inResearchWindow, sanitizeDiscoverySources } from '../../../src/email/campaigns/campaign-rules.ts';

// A window may cross midnight, and its end is excluded: 05:59 is inside, 06:00 is not. Equal times
// mean the whole day. With the unreadable end '7', noon counts as inside too.
test.each([
  ['22:00', '06:00', '23:30', true],
  ['22:00', '06:00', '05:59', true],
  ['22:00', '06:00', '06:00', false],
  ['03:00', '03:00', '12:00', true],
  ['03:00', '7', '12:00', true],
  [undefined, '', '06:59', true],
  [undefined, undefined, '07:00', false],
])('between %s and %s, %s is a time for research: %s', (windowStart, windowEnd, time, expected) => {
  const now = new Date(`2026-03-02T${time}:00`);
  expect(inResearchWindow(now, { windowStart, windowEnd })).toBe(expected);
});

test('sources are kept once each, and only those that there are', () => {
  expect(sanitizeDiscoverySources([' github ', { id: 'hacker-news' }, 'github', 'twitter', null])).toEqual([
    'github',
    'hacker-news',
  ]);
  // Null means that there was no list, an empty list that nothing in it was known.
  expect(sanitizeDiscoverySources('github')).toBeNull();
  expect(sanitizeDiscoverySources(['twitter'])).toEqual([]);
});

/*
 * Checks how loosely typed settings become usable sources and quotas.
 */
import { expect, test } from 'vitest';
import { dailyQuota, sanitizeDiscoverySources } from '../../../src/email/campaigns/settings-reader.ts';

test('unknown sources and duplicates are removed', () => {
  expect(sanitizeDiscoverySources([' github ', { id: 'hacker-news' }, 'github', 'twitter', null])).toEqual([
    'github',
    'hacker-news',
  ]);
  // Null means no list was given, unlike a list with nothing valid in it.
  expect(sanitizeDiscoverySources('github')).toBeNull();
  expect(sanitizeDiscoverySources(['twitter'])).toEqual([]);
});

test('the number of people per day stays between 1 and 100', () => {
  // Zero and unreadable values become 10, but -3 is raised to 1.
  expect([0, 250, 'many', -3, '7', undefined].map(dailyQuota)).toEqual([10, 100, 10, 1, 7, 10]);
});

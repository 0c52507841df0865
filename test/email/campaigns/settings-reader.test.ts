import { expect, test } from 'vitest';
import { sanitizeDiscoverySources } from '../../../src/email/campaigns/settings-reader.ts';

test('sources are kept once each, and only those that there are', () => {
  expect(sanitizeDiscoverySources([' github ', { id: 'hacker-news' }, 'github', 'twitter', null])).toEqual([
    'github',
    'hacker-news',
  ]);
  expect(sanitizeDiscoverySources('github')).toBeNull();
  expect(sanitizeDiscoverySources(['twitter'])).toEqual([]);
});

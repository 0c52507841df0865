import { expect, test } from 'vitest';
import {
  dailyLimit,
  normalizePlatform,
  PLATFORMS,
  PUBLIC_PLATFORMS,
  platformChannel,
  platformLabel,
  REVIEW_ONLY_PLATFORMS,
  RUNNABLE_PLATFORMS,
  textLimitOf,
} from '../../src/shared/shared.ts';

test('every kind of agent has the right channel, site, text limit and review rule', () => {
  const rows = [...RUNNABLE_PLATFORMS].map((key) => [
    key,
    platformChannel(key),
    normalizePlatform(key),
    textLimitOf({ platform: key as 'twitter' }) ?? 0,
    REVIEW_ONLY_PLATFORMS.has(key) ? 'reviewed' : 'free',
    PUBLIC_PLATFORMS.has(key) ? 'public' : 'outreach',
  ]);
  expect(rows.sort()).toEqual([
    ['email-outreach', 'email', 'email-outreach', 0, 'reviewed', 'outreach'],
    ['facebook', 'facebook', 'facebook', 8000, 'free', 'public'],
    ['github-twitter', 'x', 'github-twitter', 0, 'free', 'public'],
    ['instagram', 'instagram', 'instagram', 2200, 'free', 'public'],
    ['instagram-dm', 'instagram', 'instagram-dm', 2200, 'reviewed', 'outreach'],
    ['linkedin-comment', 'linkedin', 'linkedin', 3000, 'free', 'public'],
    ['linkedin-outreach', 'linkedin', 'linkedin-outreach', 3000, 'reviewed', 'outreach'],
    ['linkedin-post', 'linkedin', 'linkedin', 3000, 'free', 'public'],
    ['reddit-dm', 'reddit', 'reddit-dm', 40000, 'reviewed', 'outreach'],
    ['reddit-post', 'reddit', 'reddit-post', 40000, 'reviewed', 'public'],
    ['reddit-reply', 'reddit', 'reddit', 40000, 'free', 'public'],
    ['threads-post', 'threads', 'threads', 500, 'free', 'public'],
    ['threads-reply', 'threads', 'threads', 500, 'free', 'public'],
    ['twitter', 'x', 'twitter', 280, 'free', 'public'],
    ['twitter-dm', 'x', 'twitter-dm', 280, 'reviewed', 'outreach'],
    ['twitter-post', 'x', 'twitter-post', 280, 'free', 'public'],
    ['twitter-reply', 'x', 'twitter-reply', 280, 'free', 'public'],
  ]);
});

test('an unknown key is passed on unchanged, and a missing one gets the default', () => {
  expect([platformChannel(''), normalizePlatform(''), platformLabel(undefined)]).toEqual([
    'other',
    'twitter',
    'Twitter / X',
  ]);
  for (const key of ['mastodon', 'constructor']) {
    expect([platformChannel(key), normalizePlatform(key), platformLabel(key)]).toEqual([key, key, key]);
  }
});

test('X Premium lifts the limit of X texts only', () => {
  const limit = (platform: keyof typeof PLATFORMS) => textLimitOf({ platform, twitterPremium: true });
  expect([limit('twitter-reply'), limit('threads-post'), limit('github-twitter')]).toEqual([
    25_000,
    500,
    undefined,
  ]);
});

test.each([
  ['reddit-reply', { commentLimitPerDay: 250 }, 100],
  ['reddit-reply', {}, 5],
  ['reddit-post', { postLimitPerDay: 5 }, 2],
  ['threads-reply', { replyLimitPerDay: 0, commentLimitPerDay: 7 }, 30],
  ['linkedin-comment', {}, 10],
  ['instagram-dm', { dailyProspectGoal: 40 }, 25],
  ['linkedin-outreach', {}, 10],
  ['linkedin-outreach', { dailyOutreachGoal: 40 }, 25],
] as const)('%s with %j has a daily limit of %i', (platform, settings, expected) => {
  expect(dailyLimit(settings, PLATFORMS[platform].today[0])).toBe(expected);
});

test('a kind of agent from a later version still belongs to its site', () => {
  const told = ['twitter-poll', 'threads-poll', 'linkedin-poll', 'instagram-reel', 'github-star'].map(
    (key) => [platformChannel(key), normalizePlatform(key), textLimitOf({ platform: key as 'twitter' })],
  );
  expect(told).toEqual([
    ['x', 'twitter-poll', 280],
    ['threads', 'threads', 500],
    ['linkedin', 'linkedin', 3000],
    ['instagram', 'instagram-reel', 2200],
    ['github-star', 'github-star', undefined],
  ]);
});

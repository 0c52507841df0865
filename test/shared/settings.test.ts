import { expect, test } from 'vitest';
import { type Agent, PLATFORMS, type PlatformKey, readSettings } from '../../src/shared/shared.ts';

const read = <Key extends PlatformKey>(platform: Key, stored: object = {}) =>
  readSettings(platform, { id: 'a', platform, ...stored } as Agent);

test.each<[PlatformKey, object, object]>([
  ['twitter-reply', {}, { replyTone: 'dry-witty', replyLimitPerDay: 30, postLimitPerDay: 6, topics: [] }],
  ['twitter', { replyLimitPerDay: 0, replyTone: '' }, { replyTone: 'dry-witty', replyLimitPerDay: 30 }],
  ['threads-post', { brandMentionMode: 'always' }, { brandMentionMode: 'off', agentGoal: 'build-authority' }],
  ['linkedin-post', {}, { postLimitPerDay: 2, imageProvider: undefined, githubSource: 'local' }],
  ['linkedin-comment', {}, { commentLimitPerDay: 10, commentsPerCycle: 2, replyTone: 'helpful' }],
  [
    'instagram',
    { commentsPerCycle: 8, instagramAutoWatch: false },
    { commentsPerCycle: 3, instagramAutoWatch: false },
  ],
  ['facebook', { includeReels: 'yes', keywords: [' a ', ''] }, { includeReels: false, keywords: ['a'] }],
  ['instagram-dm', { prospectsPerCycle: 0, minFitScore: 0 }, { prospectsPerCycle: 0, minFitScore: 0 }],
  ['twitter-dm', { prospectsPerCycle: 0, reviewDraftCap: 99 }, { prospectsPerCycle: 3, reviewDraftCap: 50 }],
  ['twitter-dm', { linkMode: 'always', fetchWebsite: null }, { linkMode: 'earn', fetchWebsite: true }],
  [
    'reddit-dm',
    { subreddits: ['r/SaaS', '/r/startups', ' ', 'tea'] },
    { subreddits: ['SaaS', 'startups', 'tea'] },
  ],
  ['reddit-post', { redditPostDraftsPerRun: 5 }, { redditPostDraftsPerRun: 2, redditPostCooldownDays: 7 }],
  ['reddit-post', { redditPostCooldownDays: 3 }, { redditPostDraftsPerRun: 2, redditPostCooldownDays: 7 }],
  [
    'reddit-post',
    { redditPostCooldownDays: 10, keywords: ['a'] },
    { redditPostCooldownDays: 10, topics: ['a'] },
  ],
  ['reddit-reply', { productMentionEnabled: true }, { brandMentionMode: 'relevant' }],
  ['reddit-reply', { productMentionEnabled: 'true' }, { brandMentionMode: 'off' }],
  ['reddit-reply', { triggerKeywords: [], keywords: ['a', 'b'] }, { triggerKeywords: ['a', 'b'] }],
  [
    'linkedin-outreach',
    { dailyOutreachGoal: 5 },
    { connectionRequestDailyCap: 5, peopleSearchProfileLang: 'en' },
  ],
  [
    'linkedin-outreach',
    { dailyOutreachGoal: 20, dailyDraftGoal: 10 },
    { connectionRequestDailyCap: 12, dailyDraftGoal: 20 },
  ],
  ['linkedin-outreach', { connectionRequestDailyCap: 3 }, { connectionRequestDailyCap: 3 }],
  ['linkedin-outreach', { peopleSearchProfileLang: '' }, { peopleSearchProfileLang: '' }],
  [
    'email-outreach',
    { emailSequence: 'none' },
    { emailSequence: undefined, listMode: 'exclusive', followUpEnabled: true },
  ],
])('%s with %o is read as %o', (platform, stored, expected) => {
  expect(read(platform, stored).config).toMatchObject(expected);
});

test('Instagram outreach uses the first list of search terms that is not empty', () => {
  const terms = (stored: object) => read('instagram-dm', stored).config;
  const icpProfile = { searchKeywords: ['green  tea', 'Green Tea', ' ', 7] };
  expect(terms({ icpProfile })).toMatchObject({ instagramDiscoveryTerms: ['green tea'] });
  const all = { icpProfile, dmKeywords: ['matcha'], instagramDiscoveryTerms: [] };
  expect(terms(all)).toMatchObject({ instagramDiscoveryTerms: ['matcha'] });
});

test('the persona is kept apart from the settings of the work', () => {
  const stored = {
    personaName: 'Ada',
    productDesc: 'Invoices',
    redditUsername: 'ada',
    instagramHandle: 'ada.ig',
  };
  expect(read('reddit-reply', stored).persona).toEqual({ productDesc: 'Invoices', redditUsername: 'ada' });
  expect(read('reddit-reply', stored).config).not.toHaveProperty('redditUsername');
  expect(read('reddit-post', stored)).toMatchObject({
    persona: { productDesc: 'Invoices' },
    config: { redditUsername: 'ada' },
  });
  expect(read('linkedin-post', stored).persona).toEqual({});
});

test.each(Object.keys(PLATFORMS) as PlatformKey[])(
  '%s can be read from a record full of nonsense',
  (platform) => {
    const names = Object.keys({ ...read(platform).config, ...read(platform).persona });
    for (const nonsense of [null, {}, 'x', -1, NaN, [null]]) {
      const stored = Object.fromEntries(names.map((name) => [name, nonsense]));
      expect(Object.keys(read(platform, stored).config)).toEqual(Object.keys(read(platform).config));
    }
  },
);

test('a run can change its settings without changing the defaults', () => {
  read('email-outreach').config.discoverySources.pop();
  expect(read('email-outreach').config.discoverySources).toHaveLength(4);
});

import { expect, test } from 'vitest';
import { type PlatformKey, readProposed } from '../../src/shared/shared.ts';

test.each<[PlatformKey, object, object, object]>([
  [
    'reddit-reply',
    {
      subreddits: 'r/SaaS, https://www.reddit.com/r/startups/new?x=1, saas',
      commentLimitPerDay: 'three a day',
      commentsPerCycle: 5000,
      repliesPerSubredditPerDay: 0.01,
      perSubredditPerDay: '2 a day',
      useGlobalSearch: 'yes',
      replyTone: 'like a tired baker',
      agentGoal: 'fame',
      isDraft: true,
      constructor: 'x',
    },
    {
      subreddits: ['SaaS', 'startups'],
      perSubredditPerDay: 2,
      useGlobalSearch: true,
      replyTone: 'like a tired baker',
    },
    {
      commentLimitPerDay: { reason: 'must be between 1 and 100' },
      commentsPerCycle: { reason: 'must be between 1 and 10', nearest: 10 },
      repliesPerSubredditPerDay: { reason: 'must be between 1 and 10', nearest: 1 },
      agentGoal: { reason: 'must be build-authority, drive-traffic, share-updates, or community' },
      isDraft: { reason: 'is no setting of this agent', isUnknown: true },
      constructor: { reason: 'is no setting of this agent', isUnknown: true },
    },
  ],
  [
    'reddit-dm',
    {
      threadUrls: ['https://redd.it/abc', 'https://example.com/'],
      dmSignature: '',
      dailyProspectGoal: '1,000',
      icpProfile: {},
      subreddits: ['what I like'],
      productUrl: 'javascript:alert(1)',
    },
    { threadUrls: ['https://redd.it/abc'], dmSignature: '' },
    {
      threadUrls: { reason: 'cannot hold "https://example.com/"' },
      dailyProspectGoal: { nearest: 25 },
      icpProfile: { reason: 'cannot be set like this' },
      subreddits: { reason: 'cannot hold "what I like"' },
      productUrl: { reason: 'cannot be "javascript:alert(1)"' },
    },
  ],
  [
    'reddit-post',
    { postLimitPerDay: 5, postFreqHrs: 0.5, subreddits: [] },
    { postFreqHrs: 0.5, subreddits: [] },
    { postLimitPerDay: { reason: 'must be between 1 and 2' } },
  ],
  [
    'twitter-post',
    {
      githubRepoUrl: 'https://ada:ghp_secret@github.com/ada/tool.git',
      approvalMode: 'manual approval please',
    },
    { githubRepoUrl: 'https://github.com/ada/tool.git', approvalMode: 'manual' },
    {},
  ],
])('%s, given %o, reads the valid values and refuses the others', (kind, proposed, values, refused) => {
  const read = readProposed(kind, proposed);
  expect(read.values).toEqual(values);
  expect(read.refused).toMatchObject(refused);
  expect(Object.keys(read.refused)).toEqual(Object.keys(refused));
});

test.each([
  { subreddits: 'r/SaaS and r/startups', keywords: '- late invoice\n- "dunning"' },
  { subreddits: 'SaaS; startups', keywords: '1. late invoice\n2. dunning' },
])('the items of a list are read from %j', (proposed) => {
  expect(readProposed('reddit-reply', proposed)).toEqual({
    values: { subreddits: ['SaaS', 'startups'], keywords: ['late invoice', 'dunning'] },
    refused: {},
  });
});

test('values from a program must be exact, and are not guessed', () => {
  const proposed = {
    subreddits: 'SaaS',
    keywords: [' a ', '', 'b'],
    useGlobalSearch: 'yes',
    commentsPerCycle: 2.5,
    commentLimitPerDay: ' 12 ',
    perSubredditPerDay: 101,
    personaName: 42,
    personaBio: ' Two\nlines ',
    approvalMode: null,
    brandMentionMode: 'Off',
    redditUsername: 'https://www.reddit.com/user/ada/',
  };
  expect(readProposed('reddit-reply', proposed, { isExact: true })).toEqual({
    values: {
      keywords: ['a', 'b'],
      commentsPerCycle: 2.5,
      commentLimitPerDay: 12,
      personaBio: ' Two\nlines ',
      approvalMode: '',
      redditUsername: 'ada',
    },
    refused: {
      subreddits: { reason: 'must be an array of strings' },
      useGlobalSearch: { reason: 'must be true or false' },
      perSubredditPerDay: { reason: 'must be between 1 and 100', nearest: 100 },
      personaName: { reason: 'must be a string' },
      brandMentionMode: { reason: 'must be off, relevant, or aggressive' },
    },
  });
});

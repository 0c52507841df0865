// Agents on LinkedIn.

import { linkedinSources } from '../discovery.ts';
import { PLATFORMS } from '../platforms.ts';
import type { Agent, ImageProvider } from '../records/records.ts';
import { GITHUB, IDENTITY, MESSAGES, perDay, REPLY_STYLE } from './common.ts';
import { aside, data, flag, list, number, text } from './setting.ts';

export const linkedinPost = {
  ...IDENTITY,
  productDesc: aside(text()),
  linkedinHandle: aside(text()),
  topics: list(),
  postLimitPerDay: perDay(PLATFORMS['linkedin-post'].posts),
  ...GITHUB,
  generateImages: flag(),
  imageProvider: data<ImageProvider | null | undefined>(undefined, {
    from: ({ imageProvider }: Agent) => imageProvider || undefined,
  }),
  ollamaImageModel: text(),
};

export const linkedinComment = {
  ...IDENTITY,
  linkedinHandle: text(),
  keywords: list(),
  ...REPLY_STYLE,
  commentLimitPerDay: perDay(PLATFORMS['linkedin-comment'].replies),
  commentsPerCycle: number(2),
};

/** Invitations a day that all agents of an account keep to together. */
const INVITATIONS = 12;

export const linkedinOutreach = {
  ...IDENTITY,
  linkedinHandle: text(),
  ...MESSAGES,
  dmTone: text('professional and personal'),
  linkedinDiscoverySources: aside(list([], { from: linkedinSources })),
  keywords: list(),
  postUrls: list(),
  peopleSearchUrls: list(),
  peopleSearchNetwork: list(['S', 'O']),
  peopleSearchVerifiedOnly: flag(),
  /** Stored empty it means people of every language. */
  peopleSearchProfileLang: data('en'),
  linkedinPremium: flag(),
  dailyOutreachGoal: number(10),
  dailyDraftGoal: number(8),
  // Who only set how many people to reach is not held back by a lower number of invitations.
  connectionRequestDailyCap: number(10, {
    from: ({ connectionRequestDailyCap, dailyOutreachGoal }: Agent) =>
      connectionRequestDailyCap || Math.min(Number(dailyOutreachGoal) || 10, INVITATIONS),
  }),
  prospectsPerCycle: number(2),
  researchPerRun: number(4),
  maxPostsToMine: number(3),
  commentsPerPost: number(5),
  miningCooldownMs: number(2 * 60 * 60 * 1000),
  minFitScore: number(55),
  researchCacheDays: number(14),
  maxPagesPerCycle: number(25, { least: 1, most: 100 }),
};

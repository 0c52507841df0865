// Agents on X. All of them but the one for messages read the same settings, and each uses its own.

import { PLATFORMS } from '../platforms.ts';
import { GITHUB, IDENTITY, LINK_MODE, MESSAGE_STYLE, MESSAGES, perDay, REPLY_STYLE } from './common.ts';
import { aside, flag, list, number, persona, text } from './setting.ts';

const facts = PLATFORMS.twitter;

export const xFeed = {
  ...IDENTITY,
  twitterHandle: persona(text()),
  twitterPremium: flag(),
  topics: list(),
  keywords: list(),
  ...REPLY_STYLE,
  replyTone: text('dry-witty'),
  replyLimitPerDay: perDay(facts.replies),
  postLimitPerDay: perDay(facts.posts),
  ...GITHUB,
  watchOwnPostReplies: aside(flag()),
};

export const xDm = {
  ...IDENTITY,
  twitterHandle: persona(text()),
  ...MESSAGES,
  ...MESSAGE_STYLE,
  productUrl: text(),
  dmKeywords: list(),
  peopleSearchQueries: list(),
  fetchWebsite: flag(true),
  linkMode: LINK_MODE,
  engageBeforeMessaging: flag(),
  followQualifiedProspects: flag(),
  linkedTwitterReplyAgentId: aside(text()),
  dailyProspectGoal: number(10),
  prospectsPerCycle: number(3),
  minFitScore: number(45),
  researchCacheDays: number(14),
  maxPagesPerCycle: number(35),
  maxPagesPerDay: number(70, { most: 70 }),
  dmMaxChars: number(900),
  dmMaxWords: number(80),
};

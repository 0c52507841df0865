// Agents on Reddit.

import { subredditName } from '../handle.ts';
import { PLATFORMS } from '../platforms.ts';
import type { Agent } from '../records/records.ts';
import { IDENTITY, LINK_MODE, MESSAGE_STYLE, MESSAGES, perDay, REPLY_STYLE } from './common.ts';
import { alsoPersona, aside, choice, flag, list, number, persona, text, withoutEmpty } from './setting.ts';

/**
 * Describes the settings of the three Reddit agents as plain objects, without questions or setup
 * texts. All three share this one subreddit list, so a change to its cleaning affects each of
 * them. Common groups are spread in first, and members below them replace those with the same
 * name.
 */
const subreddits = list([], { clean: subredditName });

/**
 * `brandMentionMode` has to follow `...REPLY_STYLE`, whose entry it copies and extends with
 * `from`.
 */
export const redditReply = {
  ...IDENTITY,
  redditUsername: persona(text()),
  subreddits,
  useGlobalSearch: flag(),
  keywords: list(),
  /** What a comment must be about; the search phrases while there are none. */
  triggerKeywords: list([], {
    // Trigger words `['']` with the keyword `marketing` give `marketing`, as a list of empty
    // entries counts as none.
    from: ({ triggerKeywords, keywords }: Agent) =>
      withoutEmpty(triggerKeywords).length > 0 ? triggerKeywords : keywords,
  }),
  replyTarget: choice(['auto', 'comments', 'posts']),
  rootReplyMaxComments: number(25),
  minPostAgeMinutes: number(30),
  maxPostAgeDays: number(7),
  ...REPLY_STYLE,
  brandMentionMode: {
    ...REPLY_STYLE.brandMentionMode,
    // The older switch matters only while no mode is stored.
    from: ({ brandMentionMode, productMentionEnabled }: Agent) =>
      brandMentionMode || (productMentionEnabled === true && 'relevant'),
  },
  commentLimitPerDay: perDay(PLATFORMS['reddit-reply'].replies),
  commentsPerCycle: number(3, { least: 1 }),
  perSubredditPerDay: number(3, { least: 1 }),
  repliesPerSubredditPerDay: number(5, { least: 1 }),
};

/**
 * An empty `topics` list is kept; only an absent one is replaced by `keywords`. Drafts per run
 * stay between 1 and 2.
 */
export const redditPost = {
  ...IDENTITY,
  redditUsername: text(),
  subreddits,
  productUrl: text(),
  inspirationUrls: list(),
  topics: list([], { from: ({ topics, keywords }: Agent) => topics ?? keywords }),
  keywords: list(),
  linkedRedditDmAgentId: aside(text()),
  replyTone: text('helpful and candid'),
  postLimitPerDay: aside(perDay(PLATFORMS['reddit-post'].posts)),
  redditPostDraftsPerRun: number(2, { least: 1, most: 2 }),
  redditPostCooldownDays: number(7, { least: 7 }),
};

/**
 * `productDesc` must stay below `...IDENTITY` to take effect.
 */
export const redditDm = {
  ...IDENTITY,
  productDesc: alsoPersona(text()),
  redditUsername: persona(text()),
  ...MESSAGES,
  ...MESSAGE_STYLE,
  productUrl: text(),
  threadUrls: list(),
  subreddits,
  keywords: list(),
  sourceCommenters: flag(true),
  sourceOriginalPosters: flag(true),
  linkMode: LINK_MODE,
  fetchWebsite: flag(true),
  dailyProspectGoal: number(8),
  prospectsPerCycle: number(3),
  minFitScore: number(55),
  maxInactiveDays: number(14),
  minAccountAgeDays: number(30),
  minCommentKarma: number(100),
  researchCacheDays: number(14),
  maxPagesPerCycle: number(25),
  dmMaxWords: number(80),
};

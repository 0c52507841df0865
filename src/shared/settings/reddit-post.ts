// The agent that drafts posts for Reddit communities.

import { PLATFORMS } from '../platforms.ts';
import type { Agent } from '../records/records.ts';
import { perDay } from './common.ts';
import { identity } from './identity.ts';
import { asking, atLeast, distinct, type Skill } from './question.ts';
import { redditThread } from './reddit-dm.ts';
import { REDDIT_ACCOUNT, SUBREDDITS } from './reddit-reply.ts';
import { list, notInRunConfig, number, text } from './setting.ts';

/**
 * Describes the agent that drafts Reddit posts: its settings, the questions that fill them, and
 * the texts and checks of its two setup steps. The account and subreddit settings are shared with
 * `reddit-reply.ts`, and links to example posts pass through `redditThread` from `reddit-dm.ts`.
 * The user does not choose the review mode or the daily limit here; `settles` supplies both.
 */
const MAX_SUBREDDITS = 8;

/**
 * `inspirationUrls` loses everything from the first question mark before the link is checked, so
 * `…/comments/abc/?x=1` is kept as `…/comments/abc/`. `topics` falls back to `keywords` only when
 * it is null or undefined; a stored empty list stays empty. The cooldown has a minimum equal to
 * its default of 7, so it can be lengthened but not shortened.
 */
export const redditPost = asking(
  {
    ...identity({ redditUsername: REDDIT_ACCOUNT }),
    subreddits: SUBREDDITS,
    productUrl: text(),
    inspirationUrls: list([], { clean: (link) => redditThread(link.replace(/\?.*/, '')) }),
    topics: list([], { from: ({ topics, keywords }: Agent) => topics ?? keywords }),
    keywords: list(),
    linkedRedditDmAgentId: text(),
    replyTone: text('helpful and candid'),
    postLimitPerDay: notInRunConfig(perDay(PLATFORMS['reddit-post'].posts)),
    redditPostDraftsPerRun: number(2, { min: 1, max: 2 }),
    redditPostCooldownDays: number(7, { min: 7 }),
  },
  {
    subreddits: {
      step: 'targeting',
      id: 'ob-rd-post-subreddits',
      label: 'Subreddits',
      remark: '3 to 8, comma-separated',
      look: 'line',
      placeholder: 'SaaS, SideProject, Entrepreneur',
      // Duplicates go first so that they take up no places: nine names with one repeated become
      // eight, and all of them stay. Cutting first could lose a distinct name.
      tidy: (names) => distinct(names).slice(0, MAX_SUBREDDITS),
      wants: 'the name of a subreddit',
    },
    productUrl: {
      step: 'targeting',
      id: 'ob-rd-post-product-url',
      label: 'Product URL',
      remark: 'used only when community rules or successful-post patterns call for it',
      placeholder: 'https://your-product.com',
      hint: 'Tarvo never invents or substitutes a link. Communities that prohibit URLs get a URL-free draft.',
    },
    inspirationUrls: {
      step: 'targeting',
      id: 'ob-rd-inspiration-urls',
      label: 'Inspiration post URLs',
      remark: 'optional, one per line',
      look: 'area',
      rows: 3,
      placeholder: 'https://www.reddit.com/r/SaaS/comments/…',
      hint: 'Use your own posts or posts you admire. Tarvo learns the structure and engagement pattern, never copies the wording.',
      tidy: distinct,
    },
    linkedRedditDmAgentId: {
      step: 'targeting',
      id: 'ob-linked-reddit-dm-agent',
      heading: 'When someone comments',
      intro:
        'This agent drafts a reply to every new commenter for 72 hours after you post. They land in your review queue like any other draft.',
      label: 'DM the ones worth talking to',
      remark: '(optional)',
      look: 'own',
      hint: 'DMs have their own daily limits, so they run through a Reddit DM agent. Link one and promising commenters get researched and drafted there.',
    },
  },
);

/**
 * Shared by both steps, so the replies step, which is marked as passed and asks nothing, still has
 * the same requirement as targeting.
 */
const SUBREDDIT = atLeast(1, 'subreddits', 'Add at least one subreddit.');

/**
 * The product URL is optional: a missing one defaults to an empty string, which passes. Any other
 * value must begin with a scheme, in upper or lower case, so `your-product.com` gets the message.
 */
export const redditPostSkill: Skill = {
  group: 'Reddit',
  label: 'Post',
  about: 'Researches subreddit rules and drafts conversation-starting founder posts.',
  isBeta: true,
  targeting: {
    title: 'Where should your founder posts appear?',
    subtitle:
      'Tarvo researches each community, drafts up to two tailored text posts, and always waits for your review.',
    closing:
      "Links follow each subreddit's own rules. The agent waits seven days before posting in the same subreddit again.",
    checks: [
      SUBREDDIT,
      ({ productUrl = '' }) =>
        productUrl !== '' &&
        !/^https?:\/\//i.test(productUrl) &&
        'Use a full product URL beginning with https://',
    ],
    // Ignores the answers and gives the same values for each agent. The subtitle promises that
    // posts wait for review, so the manual mode here must change together with that text.
    settles: () => ({ approvalMode: 'manual', postLimitPerDay: 2 }),
  },
  replies: {
    title: 'Nothing to choose here',
    subtitle:
      'This agent answers commenters in your voice, and shows you every post and reply before it goes out.',
    isPassed: true,
    checks: [SUBREDDIT],
  },
};

// The agent that writes messages on Reddit.

import { redditAccount } from '../handle.ts';
import { identity } from './identity.ts';
import {
  ANALYZE_FIRST,
  LINK_MODE,
  MESSAGE_GOAL,
  MESSAGE_STYLE,
  MESSAGE_TONE,
  MESSAGES,
  PEOPLE_A_DAY,
  searchWords,
  TARGET_QUESTIONS,
  targetingTexts,
} from './outreach.ts';
import { asking, type Skill } from './question.ts';
import { SUBREDDITS, subredditRows } from './reddit-reply.ts';
import { flag, list, number, persona, personaAndConfig, text } from './setting.ts';

/**
 * Describes the Reddit message agent in two parts: `redditDm` pairs its settings with the
 * questions that fill them, and `redditDmSkill` holds the texts and checks of its targeting step.
 * Groups that other outreach agents can share come from `outreach.ts`, and the subreddit parts
 * come from `reddit-reply.ts`. `redditThread` cleans the thread links here and is also used by
 * `reddit-post.ts`, so a change to its patterns affects both agents.
 */
const speaker = identity({});

/**
 * Later members win over spread ones, so `productDesc` must stay below `...speaker`, whose own
 * description it wraps. The same holds for the questions: an entry below `...TARGET_QUESTIONS`
 * replaces a shared one with the same key. `redditThread` is used while this module loads, before
 * the line that declares it. That works because function declarations are hoisted; a `const` arrow
 * function would throw here.
 */
export const redditDm = asking(
  {
    ...speaker,
    productDesc: personaAndConfig(speaker.productDesc),
    redditUsername: persona(text('', { clean: redditAccount })),
    ...MESSAGES,
    ...MESSAGE_STYLE,
    productUrl: text(),
    threadUrls: list([], { clean: redditThread }),
    subreddits: SUBREDDITS,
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
  },
  {
    ...TARGET_QUESTIONS,
    redditUsername: {
      step: 'targeting',
      id: 'ob-rd-dm-username',
      label: 'Your Reddit username',
      remark: '(without u/)',
      placeholder: 'yourusername',
      wants: 'your Reddit username',
      hint: 'We check your account age + karma before each run - cold DMs from new or low-karma accounts get spam-filtered fast.',
    },
    threadUrls: {
      step: 'targeting',
      id: 'rd-dm-threads-list',
      label: 'Source threads',
      remark: '(paste Reddit post links - the agent DMs the people in those threads)',
      adds: 'thread link',
      placeholder: 'Post URL or share link, e.g. https://www.reddit.com/r/somesub/comments/…',
      hint: 'The strongest source: every commenter already wrote something your DM can genuinely reference. e.g. a thread where people discuss the problem you solve.',
    },
    subreddits: {
      ...subredditRows('rd-dm-subs-list'),
      label: 'Subreddits to watch',
      remark: '(without r/ - optional if you added threads)',
      hint: 'The agent keyword-searches inside these and mines the best discussions for prospects.',
    },
    keywords: searchWords('Phrases your ideal customers actually post.'),
    messageGoal: MESSAGE_GOAL,
    linkMode: {
      step: 'targeting',
      id: 'rd-dm-linkmode',
      label: 'Product link in the first DM?',
      cards: [
        {
          value: 'earn',
          name: 'Earn it first',
          badge: 'recommended',
          text: 'The first DM asks a genuine question, no link. When they reply, you share the link. Much higher accept rate.',
        },
        {
          value: 'include',
          name: 'Include the link',
          text: 'Weaves in one plain link when it fits.',
          warning:
            "⚠ Links in cold chat requests are Reddit's strongest spam signal - higher chance of being ignored or reported.",
        },
      ],
    },
    dmTone: MESSAGE_TONE,
    dailyProspectGoal: PEOPLE_A_DAY,
  },
);

/**
 * The link to a Reddit thread; empty for other links. This is only a rough check, since the run normalises
 * the link.
 */
export function redditThread(link: string): string {
  const post = /(^|[/.])reddit\.com\/(r\/[^/]+\/(comments|s)|comments)\//i;
  return post.test(link) || /(^|[/.])redd\.it\/[a-z0-9]/i.test(link) ? link : '';
}

/**
 * A check returns its message when something is missing and `false` otherwise. The second one
 * accepts either source: no threads and the subreddit `SaaS` give `false`, and only two empty or
 * absent lists give the message.
 */
export const redditDmSkill: Skill = {
  group: 'Reddit',
  label: 'DM Outreach',
  about: 'Mines Reddit threads for best-fit prospects and drafts personal DMs.',
  targeting: targetingTexts(
    'Your agent reads the threads and subreddits you choose, researches the people in them (posts, comments, karma), and drafts a personalized DM for you to review and send.',
    ANALYZE_FIRST,
    [
      ({ redditUsername }) =>
        !redditUsername &&
        "Please add your Reddit username — the agent checks your account's age and karma to keep it safe from spam filters.",
      ({ threadUrls, subreddits }) =>
        !threadUrls?.length &&
        !subreddits?.length &&
        'Add at least one source: a Reddit post URL to mine, or a subreddit to watch.',
    ],
  ),
};

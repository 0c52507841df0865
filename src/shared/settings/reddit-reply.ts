// The agent that answers on Reddit.

import { redditAccount, subredditName } from '../handle.ts';
import { PLATFORMS } from '../platforms.ts';
import type { Agent } from '../records/records.ts';
import { keywords, perDay } from './common.ts';
import { account, identity } from './identity.ts';
import { asking, atLeast, distinct, type Question, type Skill } from './question.ts';
import { REPLY_STRATEGY, REPLY_STYLE, settleMentions, tone } from './replies.ts';
import { choice, flag, list, number, persona, withoutEmpty } from './setting.ts';

/**
 * Describes the agent that replies on Reddit, and defines the account, subreddit list and
 * subreddit question that the other Reddit agents reuse. These shared parts come first because
 * `redditReply` reads them while the module loads. Two of its settings are derived from other
 * stored values when their own are absent: the trigger words from the search phrases, and the
 * mention mode from the older on/off switch. `redditReplySkill` then adds the texts and checks for
 * the two setup steps.
 */
export const REDDIT_ACCOUNT = account(
  redditAccount,
  'ob-reddit-username',
  'Reddit username',
  '(without u/)',
  'yourusername',
  "We'll check your account age + karma before each cycle to avoid shadowban triggers.",
);

/**
 * The whole name must consist of ASCII letters, digits and underscores. When `subredditName`
 * returns `SideProject`, it is kept; `side-project` does not match, `exec` returns null, and the
 * result is an empty string.
 */
export const SUBREDDITS = list([], {
  clean: (typed) => /^\w+$/.exec(subredditName(typed))?.[0] ?? '',
});

/**
 * Callers spread the result and add what differs: the message agent its own label, remark and
 * hint, this agent only `sortable`. The id is a parameter because each form has its own. `tidy`
 * removes duplicates but sets no maximum, unlike the question in `reddit-post.ts`.
 */
export const subredditRows = (id: string): Question => ({
  step: 'targeting',
  id,
  adds: 'subreddit',
  placeholder: 'e.g. SaaS',
  tidy: distinct,
  wants: 'the name of a subreddit',
});

/**
 * Both `brandMentionMode` entries must stay below the spread groups that they extend, or the
 * shared versions would replace them. By their questions, `perSubredditPerDay` limits product
 * mentions, while `repliesPerSubredditPerDay` limits replies. With the defaults of 3 and 5, a
 * subreddit where the first three replies mention the product can get two more without a mention.
 * The warning for mentions has the threshold 0, so each value in its range of 1 to 10 lies above
 * it.
 */
export const redditReply = asking(
  {
    ...identity({ redditUsername: persona(REDDIT_ACCOUNT) }),
    subreddits: SUBREDDITS,
    useGlobalSearch: flag(),
    keywords: list(),
    /** Words that a comment must contain. Default: the search phrases. */
    triggerKeywords: list([], {
      // The length is tested after empty entries are dropped, so a list holding only empty strings
      // counts as none and the search phrases are used. `??` would not do here, since an empty
      // list is not null.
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
      // A stored mode wins, even `off` while the old switch is on, because `off` is a non-empty
      // string. Without a mode, only a switch that is exactly `true` gives `relevant`; otherwise
      // the result is `false`, which names no mode.
      from: ({ brandMentionMode, productMentionEnabled }: Agent) =>
        brandMentionMode || (productMentionEnabled === true && 'relevant'),
    },
    commentLimitPerDay: perDay(PLATFORMS['reddit-reply'].replies),
    commentsPerCycle: number(3, { min: 1 }),
    perSubredditPerDay: number(3, { min: 1 }),
    repliesPerSubredditPerDay: number(5, { min: 1 }),
  },
  {
    subreddits: { ...subredditRows('rd-subreddits-list'), sortable: true },
    useGlobalSearch: {
      step: 'targeting',
      id: 'ob-rd-global-search',
      label: 'Also search all of Reddit for your keywords',
      remark: '- finds fresh posts beyond your subreddits (uses a few more page loads)',
    },
    commentLimitPerDay: {
      step: 'targeting',
      id: 'rd-comment-limit',
      label: 'Max replies per day',
      intro: 'Reddit can shadowban accounts that comment too aggressively. We recommend 5 a day.',
      range: [1, 100],
      unit: 'replies / day',
      warning: {
        above: 20,
        text: 'More than 20 replies/day may flag your account as spam - even on established accounts.',
      },
    },
    keywords: {
      ...keywords('replies', 'rd-keywords-list', 'e.g. how to get users'),
      label: 'Reply keywords',
      remark: '- filters posts and comments to ones that match these phrases',
      intro: 'For example: how to get users, distribution, marketing.',
      awaiting: 'Your agent is suggesting some keywords to search for…',
    },
    replyTarget: {
      step: 'replies',
      id: 'rd-reply-target',
      label: 'Where to reply',
      intro:
        'Answering the poster directly works best on fresh posts. Replying to a comment works best once a thread is busy.',
      cards: [
        {
          value: 'auto',
          name: 'Let the agent decide',
          text: 'Picks per post: answers the poster on fresh threads, replies to a comment on busy ones.',
        },
        {
          value: 'comments',
          name: 'Comments only',
          text: "Always replies to someone else's comment, never to the post itself.",
        },
        {
          value: 'posts',
          name: 'Posts only',
          text: 'Always leaves a top-level comment answering the original poster.',
        },
      ],
    },
    replyTone: tone('rd-reply-tone', 'Reply tone', {
      helpful: 'Adds real value from experience. No lecturing.',
      curious: 'Asks a real follow-up question.',
      'dry-witty': 'Observational, occasional deadpan humor.',
      direct: 'Takes a clear stance - respectfully disagrees when warranted.',
    }),
    commentsPerCycle: {
      step: 'replies',
      id: 'rd-per-cycle',
      label: 'Replies per cycle',
      remark: '- Recommended: 3',
      intro:
        'How many replies to post each time the agent runs. Your daily limit above still governs the total.',
      range: [1, 10],
      unit: 'per cycle',
      warning: {
        above: 3,
        text: 'More than 3 replies per cycle starts to look like a bot to Reddit. Keep it low unless the account is well established.',
      },
    },
    perSubredditPerDay: {
      step: 'replies',
      id: 'rd-per-sub',
      label: 'Max product mentions per subreddit / day',
      remark: '- Recommended: 3',
      intro:
        'After this many mentions in one subreddit, the agent keeps replying but stops mentioning your product.',
      range: [1, 10],
      unit: 'mentions / sub / day',
      warning: {
        above: 0,
        text: 'Repeatedly mentioning your brand domain may lead to a ban in some subreddits.',
      },
    },
    repliesPerSubredditPerDay: {
      step: 'replies',
      id: 'rd-replies-per-sub',
      label: 'Max replies per subreddit / day',
      remark: '- Recommended: 5',
      intro: 'Stop replying in the same subreddit after this many replies/day (safety throttle).',
      range: [1, 10],
      unit: 'replies / sub / day',
    },
    ...REPLY_STRATEGY,
    brandMentionMode: {
      ...REPLY_STRATEGY.brandMentionMode,
      // Replaces the shared rule, which turns a missing switch into `off`. Here only an explicit
      // `false` does that; an agent that never stored the switch gets `relevant`.
      older: ({ productMentionEnabled }) => (productMentionEnabled === false ? 'off' : 'relevant'),
    },
  },
);

/**
 * Subreddits may be left out when the search across Reddit is on, but the replies step still needs
 * one keyword. `settleMentions` keeps the older switch in line with the mode: `aggressive` gives
 * `true`, and so does a missing mode, since only `off` gives `false`.
 */
export const redditReplySkill: Skill = {
  group: 'Reddit',
  label: 'Reply',
  about: 'Adds genuine value in threads where your buyers hang out.',
  targeting: {
    title: 'Which subreddits should your agent watch?',
    subtitle:
      'Your agent browses the newest posts in these subreddits and replies to comments where it can add value.',
    tip: 'Enter them without the r/, like SaaS, SideProject or Entrepreneur. Aim for 3–8.',
    checks: [
      ({ subreddits, useGlobalSearch }) =>
        !subreddits?.length &&
        !useGlobalSearch &&
        'Add at least one subreddit, or enable global Reddit search.',
    ],
  },
  replies: {
    title: 'How should your agent reply on Reddit?',
    subtitle: 'Pick the tone, the volume per cycle, and whether to mention your product.',
    checks: [atLeast(1, 'keywords', 'Add at least 1 keyword so the agent knows what posts to look for.')],
    settles: settleMentions,
  },
};

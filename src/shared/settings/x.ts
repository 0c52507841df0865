// Agents that post and reply on X. Both have the same settings, and each uses some of them.

import { xHandle } from '../handle.ts';
import { PLATFORMS } from '../platforms.ts';
import { keywords } from './common.ts';
import { feed } from './feed.ts';
import { account } from './identity.ts';
import { enoughTopics, GITHUB_QUESTIONS, RESEARCH_QUESTIONS, RESEARCH_STEP, topics } from './posts.ts';
import { ask, asking, atLeast, type Skill } from './question.ts';
import {
  ANSWERED_ELSEWHERE,
  FEED_TONES,
  ONE_REPLY_A_RUN,
  OWN_REPLIES,
  REPLY_STRATEGY,
  settleMentions,
  tone,
} from './replies.ts';
import { flag, persona } from './setting.ts';

/**
 * Shared with the message agent in x-dm.ts, so a change here reaches that agent as well. The
 * handle is marked for the persona; `twitterPremium` has no mark, and `readSettings` puts unmarked
 * settings into the configuration only. `ask` wraps the flag to give it its question right here.
 */
export const X_ACCOUNT = {
  twitterHandle: persona(
    account(
      xHandle,
      'ob-handle',
      'Twitter handle',
      '(without @)',
      'yourhandle',
      "We'll use this to avoid replying to your own posts.",
    ),
  ),
  twitterPremium: ask(flag(), {
    step: 'persona',
    id: 'ob-twitter-premium',
    label: 'I have Twitter Premium',
    remark: '(unlocks up to 400 char posts)',
  }),
};

/**
 * Used in two ways: `SETTINGS` lists it unchanged for `twitter` and `github-twitter`, and `xPost`
 * and `xReply` add their questions to it. A new setting here therefore concerns all four kinds.
 */
export const xFeed = feed(X_ACCOUNT, PLATFORMS.twitter);

/**
 * The ids have no prefix, while those written out for Threads start with `th-`; keep them
 * distinct. The slider starts at 4, and the warning applies from 6 up to the end of the range at
 * 20.
 */
export const xPost = asking(xFeed, {
  topics: topics('topics-list'),
  postLimitPerDay: {
    step: 'targeting',
    id: 'post-limit',
    label: 'How many times should your agent post per day?',
    intro: 'Keep it natural. Quality over quantity - a few great posts beat a flood of mediocre ones.',
    start: 4,
    range: [1, 20],
    unit: 'posts / day',
    warning: {
      above: 5,
      text: 'Optimal is 4–5 posts/day. Posting more may reduce engagement quality.',
    },
    hint: ANSWERED_ELSEWHERE,
  },
  ...GITHUB_QUESTIONS,
  ...RESEARCH_QUESTIONS,
});

/**
 * The spread has to come first: the label, intro, waiting text and search address below it replace
 * what `keywords` supplies. For the daily limit, 20 is still without a warning, and 21 to 100 are
 * allowed with one.
 */
export const xReply = asking(xFeed, {
  keywords: {
    ...keywords('replies', 'keywords-list'),
    label: 'What conversations should your agent join?',
    intro:
      'Add keywords and phrases your agent will search for on Twitter to find relevant posts worth replying to. Mix what your audience complains about with what you care about, and aim for 8–15.',
    awaiting: 'Your agent is suggesting some keywords to search for…',
    searchedAt: { before: 'x.com/search?q=', after: '&f=live' },
  },
  replyTone: tone('reply-tone', 'Reply tone', FEED_TONES),
  replyLimitPerDay: {
    step: 'replies',
    id: 'reply-limit',
    label: 'Daily reply limit',
    intro: ONE_REPLY_A_RUN,
    start: 10,
    range: [1, 100],
    unit: 'replies / day',
    warning: {
      above: 20,
      text: 'Keep replies under 20/day. Too many can look like spam and hurt your account.',
    },
  },
  watchOwnPostReplies: OWN_REPLIES,
  ...REPLY_STRATEGY,
});

/**
 * The starters come first here and the lists are joined as they are, so a topic found in both is
 * passed to `enoughTopics` twice. The Threads skill sends its list through `distinct` instead. The
 * 5 in the tip is advice, not the limit of the check.
 */
export const xPostSkill: Skill = {
  group: 'Twitter / X',
  label: 'Post',
  about: 'Schedules posts from live research, your GitHub commits, or topics.',
  targeting: {
    title: 'What do you want to post about?',
    subtitle:
      'Your agent will rotate through these topics when posting original content. The more variety, the more natural your feed looks.',
    tip: 'Aim for at least 5 topics, and mix angles on your product with things you are genuinely interested in.',
    checks: [enoughTopics((own, starters) => [...starters, ...own])],
  },
  replies: RESEARCH_STEP,
};

/**
 * There is no targeting step, because `xReply` asks for its keywords in the replies step; the
 * check therefore sits there too. Two keywords are refused and three pass, whereas Threads asks
 * for only one. If the keywords move to another step, move the check with them.
 */
export const xReplySkill: Skill = {
  group: 'Twitter / X',
  label: 'Reply',
  about: 'Engages your audience to keep relationships warm.',
  replies: {
    title: 'How should your agent reply?',
    subtitle:
      'Your agent searches for relevant conversations and joins them. Tell it what to look for and how to respond.',
    checks: [atLeast(3, 'keywords', 'Please add at least 3 keywords or phrases to search for.')],
    settles: settleMentions,
  },
};

// Agents that post and reply on Threads. Both have the same settings.

import { threadsHandle } from '../handle.ts';
import { PLATFORMS } from '../platforms.ts';
import { keywords } from './common.ts';
import { feed } from './feed.ts';
import { account } from './identity.ts';
import { enoughTopics, GITHUB_QUESTIONS, RESEARCH_QUESTIONS, RESEARCH_STEP, topics } from './posts.ts';
import { asking, atLeast, distinct, type Skill } from './question.ts';
import {
  ANSWERED_ELSEWHERE,
  FEED_TONES,
  ONE_REPLY_A_RUN,
  OWN_REPLIES,
  REPLY_STRATEGY,
  settleMentions,
  tone,
} from './replies.ts';
import { persona } from './setting.ts';

/**
 * The base that both Threads agents build on, so a setting changed here changes for posting and
 * replying alike. `persona` marks the handle, which makes `readSettings` put it into the persona
 * and leave it out of the run's configuration.
 */
const threadsFeed = feed(
  {
    threadsHandle: persona(
      account(
        threadsHandle,
        'ob-th-handle',
        'Threads handle',
        '(without @)',
        'yourhandle',
        'Used to avoid replying to your own posts.',
      ),
    ),
  },
  PLATFORMS['threads-post'],
);

/**
 * Each key has to be the name of a setting, since the question belongs to that setting. A limit of
 * 5 is still within the warning's bound, while 6 to 20 can be chosen but are warned about.
 */
export const threadsPost = asking(threadsFeed, {
  topics: topics('th-topics-list'),
  postLimitPerDay: {
    step: 'targeting',
    id: 'th-post-limit',
    label: 'Posts per day',
    start: 4,
    range: [1, 20],
    unit: 'posts / day',
    warning: { above: 5, text: 'More than 5 posts/day may reduce engagement quality.' },
    hint: ANSWERED_ELSEWHERE,
  },
  ...GITHUB_QUESTIONS,
  ...RESEARCH_QUESTIONS,
});

/**
 * `searchedAt` comes after the spread so that it wins over a member of the same name from
 * `keywords`. The keywords belong to the targeting step here, unlike in `xReply`, where they
 * belong to the replies step.
 */
export const threadsReply = asking(threadsFeed, {
  keywords: {
    ...keywords('targeting', 'th-keywords-list'),
    searchedAt: { before: 'www.threads.com/search?q=', after: '&filter=recent' },
  },
  replyTone: tone('th-reply-tone', 'Reply tone', FEED_TONES),
  replyLimitPerDay: {
    step: 'replies',
    id: 'th-reply-limit',
    label: 'Daily reply limit',
    intro: ONE_REPLY_A_RUN,
    start: 10,
    range: [1, 100],
    unit: 'replies / day',
    warning: { above: 20, text: 'Keep replies under 20/day.' },
  },
  watchOwnPostReplies: OWN_REPLIES,
  ...REPLY_STRATEGY,
});

/**
 * The user's own topics come before the starters, and the joined list passes through `distinct`
 * before `enoughTopics` judges it. The 3 in the subtitle is only advice in a text; changing it
 * does not change the check.
 */
export const threadsPostSkill: Skill = {
  group: 'Meta',
  label: 'Threads - Post',
  about: 'Posts consistently to build your Threads presence.',
  targeting: {
    title: 'What do you want to post about?',
    subtitle:
      'Your agent will rotate through these topics when posting to Threads. Aim for at least 3 varied topics.',
    checks: [enoughTopics((own, starters) => distinct([...own, ...starters]))],
  },
  replies: RESEARCH_STEP,
};

/**
 * Shared by both steps of the reply skill. The second argument must stay the name of the setting
 * in `threadsReply`.
 */
const KEYWORD = atLeast(1, 'keywords', 'Please add at least 1 keyword for Threads search.');

/**
 * The keywords are checked again in the replies step, although they are asked for in targeting.
 * One keyword is enough to pass; the 5–10 in the tip is a recommendation.
 */
export const threadsReplySkill: Skill = {
  group: 'Meta',
  label: 'Threads - Reply',
  about: 'Replies in your niche to spark new conversations.',
  targeting: {
    title: 'Which topics should your agent search?',
    subtitle: 'Your agent searches recent Threads posts matching these keywords and replies to them.',
    tip: 'Use specific phrases that your audience uses, like "founder led sales" or "AI in production". Aim for 5–10 keywords.',
    checks: [KEYWORD],
  },
  replies: {
    title: 'How should your agent reply?',
    subtitle: 'Your agent searches for relevant conversations and joins them.',
    checks: [KEYWORD],
    settles: settleMentions,
  },
};

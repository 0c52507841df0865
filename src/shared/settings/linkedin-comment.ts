// The agent that comments on LinkedIn.

import { PLATFORMS } from '../platforms.ts';
import { keywords, perDay } from './common.ts';
import { identity } from './identity.ts';
import { LINKEDIN_ACCOUNT } from './linkedin-post.ts';
import { asking, atLeast, type Skill } from './question.ts';
import { COMMENT_TONES, REPLY_STRATEGY, REPLY_STYLE, settleMentions, tone } from './replies.ts';
import { list, number } from './setting.ts';

/**
 * Defines the LinkedIn commenter: settings in the first table, their questions under the same keys
 * in the second, and then the texts and checks around them. Comments per cycle are bounded by the
 * question's range of 1 to 5, as the setting itself names no maximum. Both warnings begin inside
 * the allowed range: 16 comments a day can be chosen, but with a warning.
 */
export const linkedinComment = asking(
  {
    ...identity({ linkedinHandle: LINKEDIN_ACCOUNT }),
    keywords: list(),
    ...REPLY_STYLE,
    commentLimitPerDay: perDay(PLATFORMS['linkedin-comment'].replies),
    commentsPerCycle: number(2),
  },
  {
    keywords: keywords('targeting', 'li-keywords-list'),
    commentLimitPerDay: {
      step: 'targeting',
      id: 'li-comment-limit',
      label: 'Max comments per day',
      intro: 'Keep it conservative - LinkedIn flags accounts that comment aggressively.',
      range: [1, 30],
      unit: 'comments / day',
      warning: {
        above: 15,
        text: "More than 15 comments/day may trigger LinkedIn's spam detection.",
      },
    },
    commentsPerCycle: {
      step: 'targeting',
      id: 'li-comments-per-cycle',
      label: 'Comments per cycle',
      intro: 'How many comments to post each time the agent runs.',
      range: [1, 5],
      unit: 'comments / cycle',
      warning: { above: 3, text: 'More than 3 per cycle risks triggering LinkedIn rate limits.' },
    },
    replyTone: tone('li-comment-tone', 'Comment tone', {
      helpful: 'Adds value, shares experience, responds to the actual idea',
      ...COMMENT_TONES,
    }),
    ...REPLY_STRATEGY,
  },
);

/**
 * One keyword is enough to go on; the 5–10 in the tip are advice and not checked. `settleMentions`
 * is the same step that the Instagram and Facebook commenters use for their replies, so a change
 * to it affects all three.
 */
export const linkedinCommentSkill: Skill = {
  group: 'LinkedIn',
  label: 'Comment',
  about: 'Comments on your network’s posts so you stay top-of-mind.',
  targeting: {
    title: 'Which topics should your agent search?',
    subtitle: 'Your agent searches LinkedIn for posts matching these keywords and leaves a comment.',
    tip: 'Use specific phrases that your audience uses, like "founder led sales" or "AI in production". Aim for 5–10 keywords.',
    checks: [atLeast(1, 'keywords', 'Please add at least 1 keyword for LinkedIn search.')],
  },
  replies: {
    title: 'How should your agent comment?',
    subtitle: 'Set the tone for your LinkedIn comments.',
    settles: settleMentions,
  },
};

// The agent that posts on LinkedIn.

import { linkedinName } from '../handle.ts';
import { PLATFORMS } from '../platforms.ts';
import type { Agent, ImageProvider } from '../records/records.ts';
import { perDay } from './common.ts';
import { account, identity } from './identity.ts';
import { GITHUB, GITHUB_QUESTIONS, RESEARCH, RESEARCH_QUESTIONS, RESEARCH_STEP, topics } from './posts.ts';
import { asking, atLeast, type Skill } from './question.ts';
import { data, flag, list, notInRunConfig, text } from './setting.ts';

/**
 * A setting with its question built in, which is why the questions passed to `asking` below have
 * no entry for linkedinHandle.
 */
export const LINKEDIN_ACCOUNT = account(
  linkedinName,
  'ob-li-handle',
  'LinkedIn name',
  '(as it appears on your profile)',
  'Your Name',
  'Used to avoid commenting on your own posts.',
);

const speaker = identity({ linkedinHandle: notInRunConfig(LINKEDIN_ACCOUNT) });

/**
 * Settings with a question come first in the result, in the order of the second object, and the
 * image settings follow. `productDesc` has to stand after `...speaker`, or the unwrapped one would
 * win. The range of 1 to 5 also binds models: a proposed 7 is refused with 5 as the nearest value,
 * while exact programs may go up to the 100 in RANGES.
 */
export const linkedinPost = asking(
  {
    ...speaker,
    productDesc: notInRunConfig(speaker.productDesc),
    topics: list(),
    postLimitPerDay: perDay(PLATFORMS['linkedin-post'].posts),
    ...GITHUB,
    ...RESEARCH,
    generateImages: flag(),
    imageProvider: data<ImageProvider | null | undefined>(undefined, {
      options: ['ollama-img', 'openai-img'],
      // Null and an empty text both count as no provider, so readers have only undefined to test
      // for.
      from: ({ imageProvider }: Agent) => imageProvider || undefined,
    }),
    ollamaImageModel: text(),
  },
  {
    topics: topics('li-topics-list'),
    postLimitPerDay: {
      step: 'targeting',
      id: 'li-post-limit',
      label: 'Posts per day',
      intro: "LinkedIn's algorithm rewards consistency over volume. 1-2/day is ideal.",
      start: 2,
      range: [1, 5],
      unit: 'posts / day',
      warning: { above: 2, text: 'More than 2 posts/day may look spammy on LinkedIn.' },
    },
    ...GITHUB_QUESTIONS,
    ...RESEARCH_QUESTIONS,
  },
);

/**
 * Only an empty topic list stops the user; the 5 topics in the subtitle are advice.
 */
export const linkedinPostSkill: Skill = {
  group: 'LinkedIn',
  label: 'Post',
  about: 'Publishes thought-leadership posts on autopilot.',
  targeting: {
    title: 'What do you want to post about?',
    subtitle:
      'Your agent will rotate through these topics when posting to LinkedIn. Aim for at least 5 varied topics.',
    checks: [atLeast(1, 'topics', 'Please add at least 1 topic for your LinkedIn posts.')],
  },
  replies: RESEARCH_STEP,
};

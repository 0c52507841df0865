// The agent that comments on Instagram.

import { instagramHandle } from '../handle.ts';
import { PLATFORMS } from '../platforms.ts';
import type { Agent, OnboardingConfig } from '../records/records.ts';
import { perDay } from './common.ts';
import { account, identity } from './identity.ts';
import { asking, atLeast, distinct, type Question, type Skill } from './question.ts';
import { COMMENT_TONES, REPLY_STRATEGY, REPLY_STYLE, settleMentions, tone } from './replies.ts';
import { flag, list, notInRunConfig, number, personaAndConfig, text } from './setting.ts';

/**
 * Defines the Instagram commenter and holds the pieces it shares with the Facebook commenter and
 * the Instagram message agent, so edits to the exported constants and helpers reach those agents
 * as well. The account and the watched profiles are both cleaned by `instagramHandle`; that common
 * spelling lets `otherProfiles` drop the agent's own profile by simple comparison. The tables read
 * these constants while the module loads, so the constants must stay above them.
 */
export const INSTAGRAM_ACCOUNT = account(
  instagramHandle,
  'ob-ig-handle',
  'Instagram handle',
  '(without @)',
  'yourbrand',
  "Your brand's Instagram username.",
);

/** Agents on Instagram and Facebook also get name and bio with their other settings. */
export const metaIdentity = <Accounts extends object>(accounts: Accounts) => {
  // One call serves both the spread and the three overrides below, so each override starts from
  // the very entry it replaces.
  const speaker = identity(accounts);
  // The overrides work only after the `speaker` spread. `run` is set to undefined explicitly,
  // since copying an entry would also copy the `run` it carries, and with it the exclusion from
  // the run's settings.
  return {
    ...speaker,
    personaName: { ...speaker.personaName, run: undefined },
    personaBio: {
      ...speaker.personaBio,
      run: undefined,
      // The generated persona wins over the typed bio. `||` makes an empty one fall back too,
      // where `??` would pass on the empty text.
      from: ({ generatedPersona, personaBio }: Agent) => generatedPersona || personaBio,
    },
    productDesc: personaAndConfig(speaker.productDesc),
  };
};

/**
 * Used as `wants` by both lists of profiles, in the place where `account` puts "your" and the
 * label, so keep it a noun phrase that fits into a sentence.
 */
export const PROFILE = 'a valid Instagram handle or profile URL';

/** These profiles, without the agent's own. */
export const otherProfiles = (handles: string[], { instagramHandle: own }: OnboardingConfig): string[] =>
  distinct(handles).filter((handle) => handle !== instagramHandle(own));

/** Comments a day of a new agent. Instagram and Facebook lock accounts that suddenly write a lot. */
export const META_FIRST_LIMIT = 5;

/** Whatever is chosen here, a run writes three comments at most. */
export const META_COMMENTS_PER_RUN: Question = {
  step: 'replies',
  id: 'comments-per-cycle',
  label: 'Comments per cycle',
  intro: 'How many comments to post each time the agent runs. Keep it low - Instagram flags rapid activity.',
  start: 3,
  range: [1, 10],
  unit: 'comments / cycle',
  warning: { above: 5, text: 'More than 5 per cycle risks triggering Instagram rate limits.' },
};

/**
 * `helpful` is written before the spread, which puts it first in the list of tones; a `helpful` in
 * `COMMENT_TONES` would replace this wording.
 */
export const META_TONE = tone('ig-comment-tone', 'Comment tone', {
  helpful: 'Adds value, shares experience, responds to the actual situation',
  ...COMMENT_TONES,
});

/**
 * Facebook shows these texts as well, so they name no site.
 */
export const META_REPLIES = {
  title: 'How should your agent comment?',
  subtitle: 'Set the tone for your comments and how many to post per cycle.',
  settles: settleMentions,
};

/**
 * The cleaning of hashtags takes off one leading sign and outer spaces: "#aitools " is kept as
 * "aitools". The daily ceiling comes from `PLATFORMS`, while the 1 to 60 offered in the question
 * is written here, so changing one does not move the other.
 */
export const instagram = asking(
  {
    ...metaIdentity({ instagramHandle: INSTAGRAM_ACCOUNT }),
    hashtags: list([], { clean: (tag) => tag.replace(/^#/, '').trim() }),
    instagramSeedProfiles: list([], {
      clean: instagramHandle,
    }),
    fbAccessToken: notInRunConfig(text()),
    igUserId: notInRunConfig(text()),
    instagramAutoWatch: flag(true),
    instagramAuthorCooldownDays: number(7),
    instagramMaxPostAgeDays: number(7),
    instagramWatchlistMax: number(30),
    ...REPLY_STYLE,
    commentLimitPerDay: perDay(PLATFORMS.instagram.replies),
    commentsPerCycle: number(2, { max: 3 }),
    maxPagesPerCycle: number(18),
    maxPagesPerDay: number(300),
  },
  {
    hashtags: {
      step: 'targeting',
      id: 'hashtags-list',
      adds: 'hashtag',
      placeholder: 'e.g. productivity',
    },
    instagramSeedProfiles: {
      step: 'targeting',
      id: 'ig-seed-profiles-list',
      label: 'Profiles to watch',
      remark: '- Optional',
      intro:
        'Add Instagram handles you already know. The agent also curates this list automatically, and you can manage it from Actions.',
      adds: 'profile',
      placeholder: 'e.g. relevantcreator',
      tidy: otherProfiles,
      wants: PROFILE,
    },
    commentLimitPerDay: {
      step: 'targeting',
      id: 'comment-limit',
      label: 'Max comments per day',
      intro: 'Instagram has stricter spam detection than Twitter - keep this conservative.',
      start: META_FIRST_LIMIT,
      range: [1, 60],
      unit: 'comments / day',
      warning: { above: 30, text: 'More than 30 comments/day may look spammy. Keep it under 30.' },
    },
    replyTone: META_TONE,
    commentsPerCycle: META_COMMENTS_PER_RUN,
    ...REPLY_STRATEGY,
  },
);

/**
 * Hashtags are the one required answer, and two are refused. Watched profiles may stay empty, as
 * their question says.
 */
export const instagramSkill: Skill = {
  group: 'Meta',
  label: 'Instagram',
  about: 'Comments on fresh posts from relevant profiles in your niche.',
  targeting: {
    title: 'Who and what should your agent watch?',
    subtitle:
      'Your agent checks relevant profiles for fresh posts, then rotates through hashtags to discover more people.',
    tip: 'Add 5–15 hashtags without the #, like productivity, aitools or solofounder.',
    checks: [atLeast(3, 'hashtags', 'Please add at least 3 hashtags for your agent to search.')],
  },
  replies: META_REPLIES,
};

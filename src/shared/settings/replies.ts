// How agents answer other people's posts, and for what purpose.

import type { AgentGoal, BrandMentionMode, OnboardingConfig } from '../records/records.ts';
import type { Card, Question } from './question.ts';
import { choice, text } from './setting.ts';

const GOALS: readonly AgentGoal[] = ['build-authority', 'drive-traffic', 'share-updates', 'community'];
const MENTIONS: readonly BrandMentionMode[] = ['off', 'relevant', 'aggressive'];

/** How an agent answers people, and for what purpose. */
export const REPLY_STYLE = {
  replyTone: text('helpful'),
  agentGoal: choice(GOALS),
  brandMentionMode: choice(MENTIONS),
  mentionPhrase: text(),
};

/** The last questions for agents that answer other people's posts. */
export const REPLY_STRATEGY: Record<'agentGoal' | 'brandMentionMode' | 'mentionPhrase', Question> = {
  agentGoal: {
    step: 'replies',
    id: 'agent-goal',
    label: "What's the goal of this agent?",
    intro:
      'Shapes both which posts the agent picks and how the replies are written. Pick the one outcome you most want.',
    cards: [
      {
        value: 'build-authority',
        name: 'Build authority',
        text: 'Establish expertise and build a brand around what you do',
      },
      {
        value: 'drive-traffic',
        name: 'Drive traffic',
        text: "Bring visitors to your product when there's a natural opening",
      },
      {
        value: 'share-updates',
        name: 'Share updates',
        text: 'Broadcast product changes and progress where relevant',
      },
      { value: 'community', name: 'Pure community', text: 'Engage genuinely with no commercial agenda' },
    ],
  },
  brandMentionMode: {
    step: 'replies',
    id: 'brand-mention-mode',
    label: 'How should the agent position your product?',
    intro: 'Controls how aggressively your product gets mentioned in replies.',
    start: 'relevant',
    older: ({ productMentionEnabled }) => (productMentionEnabled ? 'relevant' : 'off'),
    brings: (mode) => ({ productMentionEnabled: mode !== 'off' }),
    cards: [
      {
        value: 'relevant',
        name: 'Only when relevant',
        text: 'Mention only when the post is about a problem your product solves',
      },
      {
        value: 'aggressive',
        name: 'Aggressive',
        text: "Position the product in every reply where it's remotely plausible",
      },
      { value: 'off', name: 'Off', text: 'Never mention the product - pure value-add only' },
    ],
  },
  mentionPhrase: {
    step: 'replies',
    id: 'ob-brand-mention-phrase',
    label: 'Mention phrase',
    remark: '(optional - AI will craft a natural CTA if left blank)',
    look: 'area',
    rows: 2,
    placeholder: 'e.g. If late invoices are the problem, have a look at Northwind.',
    when: ({ brandMentionMode }) => brandMentionMode !== 'off',
  },
};

/** Updates the older on/off setting, which was used before there were modes. */
export const settleMentions = ({ brandMentionMode }: OnboardingConfig) => ({
  productMentionEnabled: brandMentionMode !== 'off',
});

/** Tones by their stored name. `generation/prompts/voice.ts` explains each one to the model. */
const TONES = {
  'dry-witty': 'Dry & witty',
  helpful: 'Genuinely helpful',
  curious: 'Curious & questioning',
  direct: 'Direct & opinionated',
  enthusiastic: 'Enthusiastic',
  skeptical: 'Friendly skeptic',
  professional: 'Professional',
};

export type ReplyTone = keyof typeof TONES;

export const FEED_TONES = {
  'dry-witty': "Observational, occasionally dry-humored, says less when there's nothing real to add",
  helpful: "Adds value, shares experience, doesn't lecture",
  curious: 'Asks real follow-up questions, digs into nuance',
  direct: 'Takes a clear stance, respectfully disagrees when warranted',
};

const cardsOf = (texts: Partial<Record<ReplyTone, string>>) =>
  Object.entries(texts).map(([value, text]): Card => ({ value, name: TONES[value as ReplyTone], text }));

/**
 * The tones that the model may propose for a new agent. The user can choose another of them in the preview.
 */
export const PROPOSED_TONES = cardsOf({
  helpful: FEED_TONES.helpful,
  'dry-witty': FEED_TONES['dry-witty'],
  enthusiastic: 'Warm about one thing that deserves it, without hype',
  skeptical: 'Questions the weak point of a claim, never the person',
  professional: 'Precise, calm and brief, without jargon',
});

/** The question for a tone. The first of `texts` is preset for a new agent. */
export const tone = (id: string, label: string, texts: Partial<Record<ReplyTone, string>>): Question => ({
  step: 'replies',
  id,
  label,
  start: Object.keys(texts)[0],
  cards: cardsOf(texts),
});

export const COMMENT_TONES = {
  curious: 'Asks a real follow-up question about something specific',
  'dry-witty': 'Sharp observation, occasional dry humor - never forced',
  direct: 'Takes a clear stance, engages with the idea head-on',
};

/** Shown next to the daily limit, which may be higher than the agent can reach. */
export const ONE_REPLY_A_RUN =
  'Your agent writes one reply in each run. Between midnight and 8 AM it writes none, so a run every 2 hours brings up to 8 a day. A schedule with fixed hours keeps to those.';

export const OWN_REPLIES: Question = {
  step: 'replies',
  id: 'ob-watch-own-replies',
  label: 'Also answer replies on my own posts',
  hint: "Every 20 minutes this agent opens your profile, finds your posts from the last 72 hours (including ones you wrote yourself), and answers new direct replies in your voice. Reposts of other people are ignored. It skips anyone you already answered, and it follows this agent's review setting.",
};

/** Tells the user which agent answers the replies to the posts of this one. */
export const ANSWERED_ELSEWHERE =
  'Replies on your posts are answered by your Reply agent on this account. Switch on “Also answer replies on my own posts” there.';

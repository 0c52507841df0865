// Settings that several kinds of agents have.

import type { DailyLimit } from '../platforms.ts';
import type { AgentGoal, BrandMentionMode, OnboardingConfig } from '../records/records.ts';
import { type AskingStep, ask, type Card, type Question } from './question.ts';
import { aside, choice, flag, number, persona, type SettingFacts, text } from './setting.ts';

/** The limit that the agent's card counts against. */
export const perDay = (limit: DailyLimit | undefined, question?: Question): SettingFacts<number> =>
  number(limit?.fallback ?? 0, { most: limit?.ceiling, ask: question });

/** Who speaks, on every site, with the agent's own account; name and bio reach every run by themselves. */
export const identity = <Accounts extends object>(accounts: Accounts) => ({
  personaName: aside(
    ask(text(), {
      step: 'persona',
      id: 'ob-name',
      label: 'Agent Name',
      remark: '- also shown on your dashboard',
      placeholder: 'e.g. Maya Lindqvist, or Northwind',
      hint: 'The person or brand posting - used in every AI-generated post and reply.',
    }),
  ),
  ...accounts,
  personaBio: aside(
    ask(text(), {
      step: 'persona',
      id: 'ob-bio',
      label: 'Describe your brand and what it stands for',
      look: 'area',
      rows: 5,
      placeholder:
        'Who is this? Background, expertise, personality, what they stand for. E.g. Northwind helps freelancers get paid on time. Founded by a designer who waited for most of her invoices. Plain words, dry humour, no hype.',
      hint: "Write naturally - we'll turn this into your agent's voice. More detail = better results. Aim for at least 3–4 sentences.",
    }),
  ),
  generatedPersona: aside(text()),
  productDesc: persona(
    ask(text(), {
      step: 'persona',
      id: 'ob-product',
      label: "What's your product or project?",
      remark: '(optional)',
      placeholder: 'e.g. Acme AI - a tool that helps sales teams research prospects faster',
      hint: "Only mention this when it's genuinely relevant - never spam.",
    }),
  ),
});

/** The user's own account on the agent's site. */
export const account = (
  id: string,
  label: string,
  remark: string,
  placeholder: string,
  hint: string,
): SettingFacts<string> => ask(text(), { step: 'persona', id, label, remark, placeholder, hint });

const GOALS: readonly AgentGoal[] = ['build-authority', 'drive-traffic', 'share-updates', 'community'];
const MENTIONS: readonly BrandMentionMode[] = ['relevant', 'aggressive', 'off'];

/** How an agent answers people, and what for. */
export const REPLY_STYLE = {
  replyTone: text('helpful'),
  agentGoal: choice(GOALS),
  brandMentionMode: choice(MENTIONS, 'off'),
  mentionPhrase: text(),
};

/** The last questions of agents that answer other people's posts. */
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

/** Older agents are still read by the switch that there was before the modes. */
export const settleMentions = ({ brandMentionMode }: OnboardingConfig) => ({
  productMentionEnabled: brandMentionMode !== 'off',
});

type Tone = 'dry-witty' | 'helpful' | 'curious' | 'direct';

const TONES: Record<Tone, string> = {
  'dry-witty': 'Dry & witty',
  helpful: 'Genuinely helpful',
  curious: 'Curious & questioning',
  direct: 'Direct & opinionated',
};

/** The first one is what a new agent begins with. */
export const tone = (id: string, label: string, texts: Partial<Record<Tone, string>>): Question => ({
  step: 'replies',
  id,
  label,
  start: Object.keys(texts)[0],
  cards: Object.entries(texts).map(([value, text]): Card => ({ value, name: TONES[value as Tone], text })),
});

export const COMMENT_TONES = {
  curious: 'Asks a real follow-up question about something specific',
  'dry-witty': 'Sharp observation, occasional dry humor - never forced',
  direct: 'Takes a clear stance, engages with the idea head-on',
};

export const FEED_TONES = {
  'dry-witty': "Observational, occasionally dry-humored, says less when there's nothing real to add",
  helpful: "Adds value, shares experience, doesn't lecture",
  curious: 'Asks real follow-up questions, digs into nuance',
  direct: 'Takes a clear stance, respectfully disagrees when warranted',
};

export const OWN_REPLIES: Question = {
  step: 'replies',
  id: 'ob-watch-own-replies',
  label: 'Also answer replies on my own posts',
  hint: "Every 20 minutes this agent opens your profile, finds your posts from the last 72 hours (including ones you wrote yourself), and answers new direct replies in your voice. Reposts of other people are ignored. It skips anyone you already answered, and it follows this agent's review setting.",
};

/** Where the replies to a posting agent are answered. */
export const ANSWERED_ELSEWHERE =
  'Replies on your posts are answered by your Reply agent on this account. Switch on “Also answer replies on my own posts” there.';

/** A repository whose changes are written about first. */
export const GITHUB = {
  githubEnabled: flag(),
  githubSource: choice(['local', 'remote']),
  githubRepoPath: text(),
  githubRepoUrl: text(),
  githubToken: text(),
};

const isLinked =
  (source?: 'local' | 'remote') =>
  ({ githubEnabled, githubSource }: OnboardingConfig) =>
    githubEnabled === true && (!source || (githubSource || 'local') === source);

export const GITHUB_QUESTIONS: Record<keyof typeof GITHUB, Question> = {
  githubEnabled: {
    step: 'targeting',
    id: 'ob-github-enabled',
    label: 'Link a GitHub repo',
    remark: '(optional)',
    hint: 'Link your repo and the agent will always post about new commits and releases first - before falling back to topic rotation.',
  },
  githubSource: {
    step: 'targeting',
    id: 'github-source',
    when: isLinked(),
    cards: [
      { value: 'local', name: 'Local folder', text: 'Repo is cloned on this machine' },
      { value: 'remote', name: 'GitHub URL', text: 'Public or private via PAT' },
    ],
  },
  githubRepoPath: {
    step: 'targeting',
    id: 'ob-github-repo-path',
    label: 'Repo folder',
    look: 'own',
    when: isLinked('local'),
  },
  githubRepoUrl: {
    step: 'targeting',
    id: 'ob-github-repo-url',
    label: 'GitHub repo URL',
    placeholder: 'https://github.com/you/your-repo',
    when: isLinked('remote'),
  },
  githubToken: {
    step: 'targeting',
    id: 'ob-github-token',
    label: 'Personal Access Token',
    remark: '(required for private repos)',
    placeholder: 'ghp_…',
    look: 'own',
    secret: true,
    hint: '🔒 Stored locally on this device only.',
    when: isLinked(),
  },
};

/** Looking things up before a post is written; every run reads these by itself. */
export const RESEARCH = {
  webResearchEnabled: aside(flag()),
  researchGoal: aside(text()),
  safeSearch: aside(flag(true)),
  includeResearchUrl: aside(flag(true)),
};

const researches = ({ webResearchEnabled }: OnboardingConfig) => webResearchEnabled === true;

export const RESEARCH_QUESTIONS: Record<keyof typeof RESEARCH, Question> = {
  webResearchEnabled: {
    step: 'replies',
    id: 'ob-web-research',
    label: 'Enable Web Research',
    hint: 'Before posting, the agent can search the web for timely context - recent news, competitor posts, trending discussions - to ground its writing in current facts.',
  },
  researchGoal: {
    step: 'replies',
    id: 'ob-research-goal',
    label: 'Research focus',
    remark: '(optional)',
    placeholder: "e.g. my niche's news, competitor space, AI agent tooling",
    hint: 'The agent decides what to search before each post; this steers it. Leave blank for fully automatic.',
    when: researches,
  },
  safeSearch: {
    step: 'replies',
    id: 'ob-safe-search',
    label: 'Safe search filter',
    remark: '- block sensitive queries (recommended)',
    when: researches,
  },
  includeResearchUrl: {
    step: 'replies',
    id: 'ob-include-url',
    label: 'Include source link in posts',
    remark: '- adds the researched article URL (recommended)',
    when: researches,
  },
};

export const RESEARCH_STEP = {
  title: 'Should your agent read up before it posts?',
  subtitle: 'Posts about what happened this week get more answers than posts about nothing in particular.',
};

export const topics = (id: string): Question => ({
  ...entries('targeting', id, 'Add topic', 'e.g. AI in production'),
  awaiting: 'Your agent is picking out some sample topics for you…',
});

export const keywords = (step: AskingStep, id: string, placeholder = 'e.g. founder led sales'): Question =>
  entries(step, id, 'Add keyword', placeholder);

const entries = (step: AskingStep, id: string, add: string, placeholder: string): Question => ({
  step,
  id,
  add: `+ ${add}`,
  placeholder,
  sortable: true,
});

/** For agents that cannot post about two things for ever. */
const STARTER_TOPICS = [
  'AI agents in real-world production workflows',
  'founder-led sales and early-stage GTM',
  'product prioritization and ruthless focus',
  'the gap between AI hype and actual value',
  'building in public as a solo founder',
];

export const enoughTopics =
  (combine: (own: string[], starters: string[]) => string[]) =>
  ({ topics = [] }: OnboardingConfig) =>
    topics.length < 3 && {
      text: "We've added some starter topics since you had fewer than 3. Feel free to edit them.",
      changes: { topics: combine(topics, STARTER_TOPICS).slice(0, 8) },
    };

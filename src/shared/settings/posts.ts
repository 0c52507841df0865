// What agents write posts about: topics, a repository, and research before writing.

import type { OnboardingConfig } from '../records/records.ts';
import { entries } from './common.ts';
import type { Question } from './question.ts';
import { choice, flag, notInRunConfig, number, text } from './setting.ts';

/** A repository whose changes are the first choice of subject. */
export const GITHUB = {
  githubEnabled: flag(),
  githubSource: choice(['local', 'remote']),
  githubRepoPath: text(),
  /**
   * An address copied from git often contains a token. It is removed here, since tokens belong in an
   * encrypted field.
   */
  githubRepoUrl: text('', { clean: (typed) => typed.trim().replace(/^(https?:\/\/)[^/]*@/i, '$1') }),
  githubToken: text(),
  githubSince: number(0),
};

/**
 * Without a source, it asks only whether a repository is linked at all. An unset `githubSource`
 * counts as local, so an agent that has just switched this on is asked for the folder, not for the
 * address and token.
 */
const isLinked =
  (source?: 'local' | 'remote') =>
  ({ githubEnabled, githubSource }: OnboardingConfig) =>
    githubEnabled === true && (!source || (githubSource || 'local') === source);

/**
 * The type demands a question for each setting in GITHUB except `githubSince`, so a new setting
 * there does not compile until it is added here or excluded. The switch is the only one asked
 * unconditionally. Folder and address are never asked together, since their conditions need
 * different sources.
 */
export const GITHUB_QUESTIONS: Record<Exclude<keyof typeof GITHUB, 'githubSince'>, Question> = {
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
    when: isLinked('remote'),
  },
};

/** Settings for the research before a post is written. Runs read them from the agent. */
export const RESEARCH = {
  webResearchEnabled: notInRunConfig(flag()),
  researchGoal: notInRunConfig(text()),
  safeSearch: notInRunConfig(flag(true)),
  includeResearchUrl: notInRunConfig(flag(true)),
};

/**
 * An agent without this setting counts as not researching, so the questions that depend on it stay
 * hidden.
 */
const researches = ({ webResearchEnabled }: OnboardingConfig) => webResearchEnabled === true;

/**
 * These belong to the step `replies`, while the repository is asked about in `targeting`. The last
 * two have no `start`, so they begin with the default of their settings, which is on. Hiding them
 * does not change what is stored.
 */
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

/**
 * An agent that takes RESEARCH_QUESTIONS needs these texts as its `replies`, as linkedinPostSkill
 * has them. There are no checks, so nothing here keeps the user on the step.
 */
export const RESEARCH_STEP = {
  title: 'Should your agent read up before it posts?',
  subtitle: 'Posts about what happened this week get more answers than posts about nothing in particular.',
};

/**
 * The id comes from the caller, so each kind of agent can have its own control. `awaiting` is set
 * after the spread and replaces one that `entries` may return.
 */
export const topics = (id: string): Question => ({
  ...entries('targeting', id, 'topic', 'e.g. AI in production'),
  awaiting: 'Your agent is picking out some sample topics for you…',
});

/** Added to a short list, since an agent cannot write about the same two topics forever. */
const STARTER_TOPICS = [
  'AI agents in real-world production workflows',
  'founder-led sales and early-stage GTM',
  'product prioritization and ruthless focus',
  'the gap between AI hype and actual value',
  'building in public as a solo founder',
];

/**
 * The caller decides how the two lists are merged. The result is false from three topics on; below
 * that it is an objection that carries the longer list as a change. With 2 own topics and all 5
 * starters, a plain concatenation gives 7, which is under the cap of 8. If `combine` returns more
 * than 8, the end is cut off, so the user's own topics should come first. A missing list is
 * treated as empty.
 */
export const enoughTopics =
  (combine: (own: string[], starters: string[]) => string[]) =>
  ({ topics = [] }: OnboardingConfig) =>
    topics.length < 3 && {
      text: "We've added some starter topics since you had fewer than 3. Feel free to edit them.",
      changes: { topics: combine(topics, STARTER_TOPICS).slice(0, 8) },
    };

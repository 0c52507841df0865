// What an agent's next post is about: a change of the user's software, if it writes about those, else one of
// its topics, with something fresh about it from the web.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentBrowser } from '../browser/browser.ts';
import type { Subject } from '../engine/engine.ts';
import {
  formatSingleCommit,
  type GithubSettings,
  getRecentCommits,
  isSafeQuery,
  type WebResearch,
} from '../generation/generation.ts';
import { type DraftContext, messageOf, type ResearchSource } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Author } from './authors.ts';

export const FALLBACK_TOPICS = [
  'AI and automation trends',
  'building in public',
  'startup lessons',
  'product design',
  'founder mindset',
  'tech industry observations',
];
const RESEARCH_TIMEOUT_MS = 22_000;
const RECENT_COMMITS = 10;
const REMEMBERED_COMMITS = 200;
const RECENT_TITLES = 5;

/** What posting agents remember of their subjects. */
interface SubjectState {
  postedCommitShas?: string[];
  recentResearchUrls?: string[];
  recentResearchTitles?: string[];
}

export interface Found {
  subject: Subject;
  /** What a draft keeps of it. */
  context: DraftContext;
  /** A text was written about it. */
  used(): void;
}

export interface SubjectServices {
  research: WebResearch;
  browser: Pick<AgentBrowser, 'launchOrConnectBrowser'>;
}

export function createSubjects({ calLog }: Host, { research, browser }: SubjectServices) {
  /** Undefined when every recent change has its post. */
  async function nextCommit({ module, work }: Author, settings: GithubSettings): Promise<Found | undefined> {
    const state = () => module?.loadState(work.stateFile) as SubjectState | undefined;
    const known = state()?.postedCommitShas ?? [];
    const commits = await getRecentCommits(settings, RECENT_COMMITS);
    const commit = commits.findLast(({ sha }) => !known.includes(sha));
    if (!commit) return undefined;
    const topic = `commit: ${commit.message.slice(0, 40)}`;
    return {
      subject: { topic, changes: formatSingleCommit(commit) },
      context: { topic, commitSha: commit.sha },
      used() {
        const now = module?.loadState(work.stateFile);
        if (!now) return;
        const { postedCommitShas = [] } = now as SubjectState;
        const posted = [...postedCommitShas, commit.sha].slice(-REMEMBERED_COMMITS);
        module?.saveState(work.stateFile, Object.assign(now, { postedCommitShas: posted }));
      },
    };
  }

  /** Undefined when nothing was found in time: a post can do without. */
  async function researchForBacklog(author: Author, topic: string): Promise<ResearchSource | undefined> {
    const { agent, work } = author;
    if (!work.config.webResearchEnabled) return undefined;
    const log = (message: string) => calLog(message, agent.id);
    try {
      const timeout = new AbortController();
      const late = pause(RESEARCH_TIMEOUT_MS, undefined, { signal: timeout.signal }).catch(() => undefined);
      const source = await Promise.race([find(author, topic, log), late]);
      timeout.abort();
      if (!source?.url) log('Research returned no usable source — drafting without a link.');
      else log(`Research complete${source.deep ? ' (full article)' : ''}: "${source.title || topic}"`);
      return source ?? undefined;
    } catch (error) {
      log(`Research failed (continuing without): ${messageOf(error)}`);
      return undefined;
    }
  }

  async function find({ agent, module, work }: Author, topic: string, log: (message: string) => void) {
    const { config } = work;
    const { recentResearchUrls = [], recentResearchTitles = [] } = (module?.loadState(work.stateFile) ??
      {}) as SubjectState;
    const wish = {
      platform: agent.platform,
      topic,
      researchGoal: config.researchGoal,
      personaBio: agent.personaBio,
      recentTitles: recentResearchTitles.slice(-RECENT_TITLES),
    };
    const query = (await research.generateResearchQuery(wish, config)) || config.researchGoal || topic;
    if (config.safeSearch && !isSafeQuery(query)) return null;
    log(`Researching trending context for "${query.slice(0, 60)}"`);
    const handle = await browser.launchOrConnectBrowser();
    return research.fetchTrendingContext(handle, query, config, recentResearchUrls);
  }

  return {
    researchForBacklog,

    /** The same again, for another text. */
    async again(author: Author, { topic = topicsOf(author)[0], commitSha }: DraftContext): Promise<Subject> {
      if (!commitSha) return { topic, research: await researchForBacklog(author, topic) };
      const commits = await getRecentCommits(author.work.config as GithubSettings, RECENT_COMMITS).catch(
        () => [],
      );
      const commit = commits.find(({ sha }) => sha === commitSha);
      return { topic, changes: commit ? formatSingleCommit(commit) : topic };
    },

    async next(author: Author, { isBatch }: { isBatch: boolean }): Promise<Found | undefined> {
      const settings = author.work.config as GithubSettings;
      const { githubEnabled, githubRepoPath, githubRepoUrl } = settings;
      const writesOfCommits =
        author.module?.posts?.commits === 'always' || (isBatch && author.module?.posts?.commits);
      if (writesOfCommits && githubEnabled && (githubRepoPath || githubRepoUrl)) {
        return nextCommit(author, settings);
      }
      const topics = topicsOf(author);
      const topic = topics[Math.floor(Math.random() * topics.length)];
      // Several drafts at once are waited for.
      const source = isBatch ? undefined : await researchForBacklog(author, topic);
      return {
        subject: { topic, research: source },
        context: { topic, ...(source && { researchSource: source }) },
        used() {},
      };
    },
  };
}

function topicsOf({ work }: Author): string[] {
  const { topics = [] } = work.config as { topics?: string[] };
  return topics.length > 0 ? topics : FALLBACK_TOPICS;
}

export type Subjects = ReturnType<typeof createSubjects>;

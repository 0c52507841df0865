// Chooses topics to write about: a change of the user's software without a post yet, or news about a topic.
// Runs and drafts use the same code, and share the record of used topics.

import type { BrowserHandle } from '../browser/browser.ts';
import type { ResearchSource } from '../shared/shared.ts';
import { formatSingleCommit, type GithubSettings, getRecentCommits } from './github/github.ts';
import {
  isSafeQuery,
  type ResearchConfig,
  type ResearchWish,
  type WebResearch,
} from './research/research.ts';

const RECENT_COMMITS = 10;
const RECENT_TITLES = 5;

export interface SubjectState {
  postedCommitShas?: string[];
  recentResearchUrls?: string[];
  recentResearchTitles?: string[];
}

export interface CommitSubject {
  sha: string;
  message: string;
  topic: string;
  /** The changes in the form for the prompt. */
  changes: string;
}

/** The latest changes, oldest first. Throws when the repository cannot be read. */
export async function recentChanges(settings: GithubSettings): Promise<CommitSubject[]> {
  const commits = await getRecentCommits(settings, RECENT_COMMITS);
  return commits.toReversed().map((commit) => ({
    ...commit,
    topic: `commit: ${commit.message.slice(0, 40)}`,
    changes: formatSingleCommit(commit),
  }));
}

export interface TopicResearch {
  research: WebResearch;
  browser: BrowserHandle;
  wish: Omit<ResearchWish, 'recentTitles'>;
  config: ResearchConfig & { safeSearch: boolean };
  state: SubjectState;
  onQuery(query: string): void;
}

/** A recent article on the topic; null when there is none that is allowed and was not used lately. */
export async function researchTopic(options: TopicResearch): Promise<ResearchSource | null> {
  const { research, browser, wish, config, state, onQuery } = options;
  const { recentResearchUrls = [], recentResearchTitles = [] } = state;
  const recentTitles = recentResearchTitles.slice(-RECENT_TITLES);
  const found = await research.generateResearchQuery({ ...wish, recentTitles }, config);
  const query = found || wish.researchGoal || wish.topic;
  if (config.safeSearch && !isSafeQuery(query)) return null;
  onQuery(query);
  return research.fetchTrendingContext(browser, query, config, recentResearchUrls);
}

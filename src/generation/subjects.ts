// Chooses topics to write about: a change of the user's software without a post yet, or news about a topic.
// Runs and drafts use the same code, and share the record of used topics.

import type { BrowserHandle } from '../browser/browser.ts';
import type { ResearchSource } from '../shared/shared.ts';
import type { Commit } from './github/commit.ts';
import { formatSingleCommit, type GithubSettings, getRecentCommits } from './github/github.ts';
import {
  isSafeQuery,
  type ResearchConfig,
  type ResearchWish,
  type WebResearch,
} from './research/research.ts';

const RECENT_COMMITS = 10;
const REMEMBERED_COMMITS = 200;
const RECENT_TITLES = 5;
const MAX_UNCLEAR = 2;

export interface SubjectState {
  postedCommitShas?: string[];
  recentResearchUrls?: string[];
  recentResearchTitles?: string[];
}

export interface CommitSubject extends Pick<Commit, 'sha' | 'message' | 'at'> {
  topic: string;
  /** The changes in the form for the prompt. */
  changes: string;
}

/** Records that a change has its post, or gets none. */
export function recordCommit(state: SubjectState, sha: string): void {
  const known = state.postedCommitShas ?? [];
  if (!known.includes(sha)) state.postedCommitShas = [...known, sha].slice(-REMEMBERED_COMMITS);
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

/**
 * The oldest recent change that still needs a post, and that the public may hear of. Throws when the repository
 * cannot be read.
 */
export async function nextChange(
  settings: GithubSettings,
  { postedCommitShas = [] }: SubjectState,
  options: {
    /** Also changes from before the repository was linked. */
    alsoOld?: boolean;
    mayTell(changes: string[]): Promise<(boolean | undefined)[]>;
    /** Called for a change that gets no post. Record it, so that the model is not asked again. */
    keepQuiet(sha: string): void;
    say(message: string): void;
  },
): Promise<CommitSubject | undefined> {
  const since = options.alsoOld ? 0 : (settings.githubSince ?? 0);
  let unclear = 0;
  for (const change of await recentChanges(settings)) {
    const { sha, message, at = Infinity } = change;
    if (at < since || postedCommitShas.includes(sha)) continue;
    const [isPublic] = await options.mayTell([change.changes]);
    if (isPublic) return change;
    const named = `"${message.slice(0, 50)}"`;
    if (isPublic === false) {
      options.say(`GitHub: ${named} is not for the public, so it gets no post.`);
      options.keepQuiet(sha);
      continue;
    }
    options.say(`GitHub: ${named} waits, since the model did not say whether the public may hear of it.`);
    // The cause is probably the model and not the change.
    if (++unclear === MAX_UNCLEAR) break;
  }
  return undefined;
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

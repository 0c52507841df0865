// What a post is about in a run: a change of the user's software that has no post yet, else a topic, with
// something fresh about it from the web.

import type { PageWork, Subject } from '../../engine/engine.ts';
import {
  formatSingleCommit,
  getRecentCommits,
  isSafeQuery,
  type WebResearch,
} from '../../generation/generation.ts';
import { type FeedConfig, messageOf, type ResearchSource } from '../../shared/shared.ts';
import { say } from './work.ts';

const RECENT_COMMITS = 10;
const RECENT_TITLES = 5;
const REMEMBERED_URLS = 30;
const REMEMBERED_TITLES = 15;

/** What agents that write posts remember of their subjects. */
export interface SubjectState {
  postedCommitShas?: string[];
  recentResearchUrls?: string[];
  recentResearchTitles?: string[];
}

export interface CommitSubject extends Subject {
  sha: string;
}

/** The oldest of the latest changes without a post. A repository that cannot be read leaves the topics. */
export async function nextCommit(
  work: PageWork<FeedConfig>,
  { postedCommitShas = [] }: SubjectState,
): Promise<CommitSubject | undefined> {
  const { config } = work;
  if (!config.githubEnabled || !(config.githubRepoPath || config.githubRepoUrl)) return undefined;
  try {
    const commits = await getRecentCommits(config, RECENT_COMMITS);
    const commit = commits.findLast(({ sha }) => !postedCommitShas.includes(sha));
    if (!commit) return undefined;
    const { sha, message } = commit;
    say(work, `GitHub: next unposted commit ${sha} — "${message.slice(0, 50)}"`);
    return { sha, topic: `commit: ${message.slice(0, 40)}`, changes: formatSingleCommit(commit) };
  } catch (error) {
    say(work, `GitHub check failed (continuing): ${messageOf(error)}`, 'warn');
    return undefined;
  }
}

/** What goes on about a topic; undefined when nothing was found, or when the agent does not look. */
export async function researchTopic(
  work: PageWork<FeedConfig>,
  research: WebResearch,
  topic: string,
  { platform, state }: { platform: string; state: SubjectState },
): Promise<ResearchSource | undefined> {
  const { page, persona, config, emit } = work;
  if (!config.webResearchEnabled) return undefined;
  const { recentResearchUrls = [], recentResearchTitles = [] } = state;
  try {
    const wish = {
      ...{ platform, topic, researchGoal: config.researchGoal, personaBio: persona.bio },
      recentTitles: recentResearchTitles.slice(-RECENT_TITLES),
    };
    const query = (await research.generateResearchQuery(wish, config)) || config.researchGoal || topic;
    if (config.safeSearch && !isSafeQuery(query)) return undefined;
    const shown = query.slice(0, 80);
    emit('action', { type: 'research', query: shown });
    say(work, `Researching trending context: "${shown}"`);
    const source = await research.fetchTrendingContext(page.browser(), query, config, recentResearchUrls);
    if (!source) return undefined;
    say(
      work,
      `Trending research complete${source.deep ? ' (full article)' : ''} — "${source.title || query}"`,
    );
    return source;
  } catch (error) {
    say(work, `Web research failed (continuing): ${messageOf(error)}`, 'warn');
    return undefined;
  }
}

/** The article is not used again. */
export function enterResearch(state: SubjectState, research: ResearchSource | undefined): void {
  const { recentResearchUrls = [], recentResearchTitles = [] } = state;
  if (research?.url) {
    state.recentResearchUrls = [...recentResearchUrls, research.url].slice(-REMEMBERED_URLS);
  }
  if (research?.title) {
    state.recentResearchTitles = [...recentResearchTitles, research.title].slice(-REMEMBERED_TITLES);
  }
}

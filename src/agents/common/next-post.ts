// The next post of an agent that writes on topics: what it is about, and what is entered once it is out.

import { isLeftToUser, type PageWork, type Subject, type Work } from '../../engine/engine.ts';
import { llmStatsForEntry, type SubjectState, type WebResearch } from '../../generation/generation.ts';
import type { AgentState, Iso, ResearchSource, StateLogEntry } from '../../shared/shared.ts';
import type { StateFile } from './state-file.ts';
import { nextCommit, type RepositoryConfig, researchTopic } from './subjects.ts';
import { say } from './work.ts';

const REMEMBERED_COMMITS = 200;
const REMEMBERED_URLS = 30;
const REMEMBERED_TITLES = 15;

export interface NextPost {
  /** Empty when the model gave nothing usable. */
  text: string;
  subject: Subject;
  /** The change of the user's software that it is about. */
  commit?: string;
}

/** A change of the user's software that has no post yet comes first, else something fresh about the topic. */
export async function writeNextPost(
  work: PageWork<RepositoryConfig> & { research: WebResearch },
  topic: string,
  options: {
    platform: 'twitter' | 'threads' | 'linkedin';
    /** What the site calls a post. */
    called: string;
    state: SubjectState;
    write(subject: Subject): Promise<string[]>;
  },
): Promise<NextPost> {
  const { platform, called, state, write } = options;
  const change = await nextCommit(work, state);
  const [news] = change ? await write(change) : [];
  if (change && news) return { text: news, subject: change, commit: change.sha };
  say(work, `Generating ${called} on: "${topic.slice(0, 60)}..."`);
  const research = await researchTopic(work, work.research, topic, { platform, state });
  const subject = { topic, research };
  const [text = ''] = await write(subject);
  return { text, subject };
}

/** What the log holds of a post; `text` under the name that the site's entries have for it. */
export function postEntry(
  work: Pick<PageWork, 'config'>,
  { subject, commit }: NextPost,
  text: Pick<StateLogEntry, 'tweet' | 'post' | 'url'>,
): StateLogEntry {
  const { topic, research } = subject;
  return {
    type: commit ? 'github-post' : 'post',
    topic,
    ...text,
    at: new Date().toISOString(),
    ...(research && { researchSource: { url: research.url, title: research.title } }),
    ...llmStatsForEntry(work.config),
  };
}

/** Whether the post waits for the user instead of going out. The next one is about something else all the same. */
export function isPostLeftToUser<State extends PostingState>(
  work: Work<unknown>,
  { subject, commit: commitSha }: NextPost,
  content: string,
  changeState: StateFile<State>['changeState'],
): boolean {
  const { topic, research: researchSource } = subject;
  const context = { topic, ...(commitSha && { commitSha }), ...(researchSource && { researchSource }) };
  if (!isLeftToUser(work, { type: 'post', content, context })) return false;
  changeState(work.stateFile, (state) => {
    enterPost(state, commitSha, new Date().toISOString());
    enterResearch(state, researchSource);
  });
  return true;
}

interface PostingState extends AgentState, SubjectState {
  lastGenericPostAt: Iso | null;
  lastActionAt: Iso | null;
}

/** A post is on its way: the next one waits, and is about something else. Gives what takes that back. */
export function enterPost<State extends PostingState>(
  state: State,
  commit: string | undefined,
  at: Iso,
): (state: State) => void {
  const { lastGenericPostAt, lastActionAt } = state;
  Object.assign(state, { lastGenericPostAt: at, lastActionAt: at });
  const known = state.postedCommitShas ?? [];
  const isNew = commit !== undefined && !known.includes(commit);
  if (isNew) state.postedCommitShas = [...known, commit].slice(-REMEMBERED_COMMITS);
  return (now) => {
    if (now.lastGenericPostAt === at) Object.assign(now, { lastGenericPostAt, lastActionAt });
    if (isNew) now.postedCommitShas = now.postedCommitShas?.filter((sha) => sha !== commit);
  };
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

// Writes the next post of an agent that posts on topics, and notes the article it used.

import type { PageWork, Subject } from '../../engine/engine.ts';
import type { SubjectState, WebResearch } from '../../generation/generation.ts';
import type { ResearchSource } from '../../shared/shared.ts';
import { nextCommit, type RepositoryConfig, researchTopic } from './subjects.ts';
import { say } from './work.ts';

const REMEMBERED_URLS = 30;
const REMEMBERED_TITLES = 15;

export interface NextPost {
  /** Empty if the model returned nothing usable. */
  text: string;
  subject: Subject;
  /** The change in the user's software that the post is about. */
  commit?: string;
}

/**
 * If a change in the user's software has no post yet, the post is about that. Otherwise it is about news on
 * the topic.
 */
export async function writeNextPost(
  work: PageWork<RepositoryConfig> & { research: WebResearch },
  topic: string,
  options: {
    platform: 'twitter' | 'threads' | 'linkedin';
    /** What the site calls a post. */
    called: string;
    state: SubjectState;
    /** Records a change of the user's software that gets no post. */
    keepQuiet(sha: string): void;
    write(subject: Subject): Promise<string[]>;
  },
): Promise<NextPost> {
  const { platform, called, state, keepQuiet, write } = options;
  const change = await nextCommit(work, state, keepQuiet);
  const [news] = change ? await write(change) : [];
  if (change && news) return { text: news, subject: change, commit: change.sha };
  say(work, `Generating ${called} on: "${topic.slice(0, 60)}..."`);
  const research = await researchTopic(work, work.research, topic, { platform, state });
  const subject = { topic, research };
  const [text = ''] = await write(subject);
  return { text, subject };
}

/** Records the article, so that no other post uses it. */
export function recordResearch(state: SubjectState, research: ResearchSource | undefined): void {
  const { recentResearchUrls = [], recentResearchTitles = [] } = state;
  if (research?.url) {
    state.recentResearchUrls = [...recentResearchUrls, research.url].slice(-REMEMBERED_URLS);
  }
  if (research?.title) {
    state.recentResearchTitles = [...recentResearchTitles, research.title].slice(-REMEMBERED_TITLES);
  }
}

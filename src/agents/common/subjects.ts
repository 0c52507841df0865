// Chooses what a post is about: a change in the user's software that has no post yet, or otherwise news from
// the web about a topic.

import type { PageWork } from '../../engine/engine.ts';
import {
  type CommitSubject,
  hasRepository,
  nextChange,
  researchTopic as research,
  type SubjectState,
  type WebResearch,
} from '../../generation/generation.ts';
import { type FeedConfig, messageOf, type ResearchSource } from '../../shared/shared.ts';
import { say } from './work.ts';

/** Where the code of the user's software is. */
export type RepositoryConfig = Pick<
  FeedConfig,
  'githubEnabled' | 'githubSource' | 'githubRepoPath' | 'githubRepoUrl' | 'githubToken' | 'githubSince'
>;

/**
 * The next change to write about; undefined when there is none, or when the repository cannot be read, so that
 * a topic is used.
 */
export async function nextCommit(
  work: PageWork<RepositoryConfig>,
  state: SubjectState,
  keepQuiet: (sha: string) => void,
): Promise<CommitSubject | undefined> {
  if (!hasRepository(work.config)) return undefined;
  try {
    const next = await nextChange(work.config, state, {
      mayTell: work.mayTell,
      keepQuiet,
      say: (message) => say(work, message),
    });
    if (next) say(work, `GitHub: next unposted commit ${next.sha} — "${next.message.slice(0, 50)}"`);
    return next;
  } catch (error) {
    say(work, `GitHub check failed (continuing): ${messageOf(error)}`, 'warn');
    return undefined;
  }
}

/** News about a topic; undefined when nothing was found, or when web research is off. */
export async function researchTopic(
  work: PageWork<unknown>,
  web: WebResearch,
  topic: string,
  { platform, state }: { platform: string; state: SubjectState },
): Promise<ResearchSource | undefined> {
  const { page, persona, config, emit } = work;
  if (!config.webResearchEnabled) return undefined;
  let shown = '';
  try {
    const source = await research({
      research: web,
      browser: page.browser(),
      config,
      state,
      wish: { platform, topic, researchGoal: config.researchGoal, personaBio: persona.bio },
      onQuery(query) {
        shown = query.slice(0, 80);
        emit('action', { type: 'research', query: shown });
        say(work, `Researching trending context: "${shown}"`);
      },
    });
    if (!source) return undefined;
    const how = source.deep ? ' (full article)' : '';
    say(work, `Trending research complete${how} — "${source.title || shown}"`);
    return source;
  } catch (error) {
    say(work, `Web research failed (continuing): ${messageOf(error)}`, 'warn');
    return undefined;
  }
}

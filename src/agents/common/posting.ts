// Publishes a post about a topic, an article or a change in the user's software, in the same way on every
// site.

import { RateLimitError } from '../../browser/browser.ts';
import {
  type AgentModule,
  LEFT_TO_USER,
  type PageWork,
  type Publisher,
  type PublishResult,
  publishText,
} from '../../engine/engine.ts';
import { recordCommit, type SubjectState, type WebResearch } from '../../generation/generation.ts';
import { type AgentState, normalizePlatform, type StateLogEntry, withoutEmpty } from '../../shared/shared.ts';
import { type NextPost, recordResearch, writeNextPost } from './next-post.ts';
import type { RepositoryConfig } from './subjects.ts';
import { addToMemory, isDrafted, say } from './work.ts';

/** What an agent remembers of such a post, so that the next one is about something else. */
export const postMemory: Required<
  Pick<Publisher<unknown, AgentState & SubjectState>, 'added' | 'recordSent' | 'undoSent'>
> = {
  added: ({ context }) => withoutEmpty([context.researchSource?.url]),
  recordSent(state, { context: { commitSha, researchSource } }) {
    if (commitSha) recordCommit(state, commitSha);
    recordResearch(state, researchSource);
  },
  undoSent(state, { context: { commitSha } }, work) {
    if (isDrafted(work)) return;
    state.postedCommitShas = state.postedCommitShas?.filter((sha) => sha !== commitSha);
  },
};

/** The post's entry in the activity log, without its text. */
export function aboutPost({
  context: { topic, commitSha, researchSource },
}: Parameters<Publisher['entry']>[0]): Omit<StateLogEntry, 'at'> {
  return {
    type: commitSha ? 'github-post' : 'post',
    topic,
    ...(researchSource && { researchSource: { url: researchSource.url, title: researchSource.title } }),
  };
}

type Publishing<Config, State extends AgentState> = Pick<
  AgentModule<Config, State>,
  'publishers' | 'loadState' | 'saveState'
>;
type Posting = PageWork<RepositoryConfig & { topics: string[] }> & { research: WebResearch };
type Turn = 'topicOffset' | 'engagementQueryOffset' | 'threadPostCount';

/**
 * Writes a post on the next topic in turn, and publishes it. True if it is now on the profile. Throws
 * `RateLimitError` if the site wants the agent to rest.
 */
export async function postInTurn<
  Config,
  State extends AgentState & SubjectState & { [Name in Turn]?: number },
>(
  work: PageWork<Config> & Posting,
  module: Publishing<Config, State>,
  options: Omit<Parameters<typeof writeNextPost>[2], 'state' | 'keepQuiet'> & {
    usualTopics: string[];
    /**
     * The field of the state that counts the turns. `threadPostCount` is the number of today's posts, and
     * increases automatically.
     */
    turn: Turn;
    /** The text as it will be published; undefined when it cannot be. */
    finish(written: NextPost): string | undefined;
  },
): Promise<boolean> {
  const { usualTopics, turn: name, finish, ...writing } = options;
  const { config, stateFile } = work;
  const state = module.loadState(stateFile);
  const topics = config.topics.length > 0 ? config.topics : usualTopics;
  const turn = (state[name] ?? 0) % topics.length;
  const keepQuiet = (sha: string) => {
    const now = module.loadState(stateFile);
    recordCommit(now, sha);
    module.saveState(stateFile, now);
  };
  const written = await writeNextPost(work, topics[turn], { ...writing, state, keepQuiet });
  const text = finish(written);
  if (!text) return false;
  const result = await publish(work, module, written, text);
  // If a post may have been published, its topic has had its turn, too.
  const isOver = result.ok || result.mayBeOut || result.reason === LEFT_TO_USER;
  if (isOver && name !== 'threadPostCount') {
    module.saveState(stateFile, { ...module.loadState(stateFile), [name]: (turn + 1) % topics.length });
  }
  return result.ok;
}

async function publish<Config, State extends AgentState>(
  work: PageWork<Config>,
  module: Publishing<Config, State>,
  { subject, commit: commitSha }: NextPost,
  content: string,
): Promise<PublishResult> {
  const { topic, research: researchSource } = subject;
  const result = await publishText(work, module, {
    id: `${work.agentId}-run-${Date.now()}`,
    type: 'post',
    content,
    context: { topic, commitSha, researchSource },
  });
  if (result.ok) {
    const type = commitSha ? 'github-post' : 'post';
    addToMemory(work, { platform: normalizePlatform(work.platform), type, content, context: topic });
    say(work, `Posted: "${content.slice(0, 60)}${content.length > 60 ? '...' : ''}"`);
    return result;
  }
  say(work, `Post failed: ${result.error}`, 'warn');
  if (result.reason === 'rate-limited') throw new RateLimitError(normalizePlatform(work.platform));
  return result;
}

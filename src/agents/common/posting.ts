// The way out of a post on a topic, an article or a change of the user's software: the same on every site.

import { RateLimitError } from '../../browser/browser.ts';
import {
  type AgentModule,
  bringOut,
  type Outlet,
  type PageWork,
  type PublishResult,
} from '../../engine/engine.ts';
import type { SubjectState } from '../../generation/generation.ts';
import { type AgentState, normalizePlatform, type StateLogEntry, withoutEmpty } from '../../shared/shared.ts';
import { enterResearch, type NextPost } from './next-post.ts';
import { addToMemory, isDrafted, say } from './work.ts';

const REMEMBERED_COMMITS = 200;

/** What an agent remembers of such a post: the next one is about something else. */
export const postMemory: Required<
  Pick<Outlet<unknown, AgentState & SubjectState>, 'added' | 'enter' | 'takeBack'>
> = {
  added: ({ context }) => withoutEmpty([context.researchSource?.url]),
  enter(state, { context: { commitSha, researchSource } }) {
    const { postedCommitShas: known = [] } = state;
    if (commitSha && !known.includes(commitSha)) {
      state.postedCommitShas = [...known, commitSha].slice(-REMEMBERED_COMMITS);
    }
    enterResearch(state, researchSource);
  },
  takeBack(state, { context: { commitSha } }, work) {
    if (isDrafted(work)) return;
    state.postedCommitShas = state.postedCommitShas?.filter((sha) => sha !== commitSha);
  },
};

/** What the log tells of it, beside the text itself. */
export function aboutPost({
  context: { topic, commitSha, researchSource },
}: Parameters<Outlet['entry']>[0]): Omit<StateLogEntry, 'at'> {
  return {
    type: commitSha ? 'github-post' : 'post',
    topic,
    ...(researchSource && { researchSource: { url: researchSource.url, title: researchSource.title } }),
  };
}

/**
 * Brings out what `writeNextPost` has written, with the text as it is to stand there. Throws `RateLimitError` when the
 * site wants the agent to rest.
 */
export async function publishNextPost<Config, State extends AgentState>(
  work: PageWork<Config>,
  module: Pick<AgentModule<Config, State>, 'outlets' | 'loadState' | 'saveState'>,
  { subject, commit: commitSha }: NextPost,
  content: string,
): Promise<PublishResult> {
  const { topic, research: researchSource } = subject;
  const result = await bringOut(work, module, {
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

// People and threads that the user's reply agents answered.

import { type EngagedRedditUser, excerpt, type RedditReplyState } from '../../shared/shared.ts';
import { type AgentFiles, agentsOn, gatherMemories, latestOfEach, MAX_PEOPLE } from '../common/common.ts';

/**
 * One row per thread address: the title, subreddit and time come from the newest answer there,
 * while `replies` counts the logged answers with that address.
 */
export interface RecentRedditThread {
  url: string;
  title: string;
  subreddit: string;
  at: string;
  replies: number;
}

/** All people in the conversations that the reply agents answered, newest first. */
export function collectEngagedRedditUsers(store: AgentFiles, exceptId: string): EngagedRedditUser[] {
  const others = agentsOn(store, ['reddit-reply'], exceptId);
  // A log entry gives one record for each author in its thread, all with the entry's time. An
  // entry without a thread gives none.
  const answered = gatherMemories(store, others, (state: RedditReplyState) =>
    state.log.flatMap(({ at, thread = [], subreddit = '', url = '' }) =>
      thread.map(({ author, text }) => ({
        at,
        username: redditName(author),
        subreddit,
        text: excerpt(text ?? '', 800),
        url,
      })),
    ),
  );
  // Names are already normalised here, so "/u/Ann" and "ann" merge into one person. Empty and
  // deleted names go before the cut, or they would use up places within MAX_PEOPLE.
  return latestOfEach(answered, 'username')
    .filter(({ username }) => username && username !== '[deleted]')
    .slice(0, MAX_PEOPLE)
    .map(({ at: _at, ...person }) => person);
}

/** The threads that reply agents answered in, newest first. */
export function collectRecentRedditThreads(store: AgentFiles, limit = 20): RecentRedditThread[] {
  const answers = gatherMemories(store, agentsOn(store, ['reddit-reply']), (state: RedditReplyState) =>
    state.log.flatMap(({ url, title = '', subreddit = '', at }) =>
      url ? { url, title, subreddit, at } : [],
    ),
  );
  // Counts run over `answers`, not over the merged list: three answers under one address become
  // one row with `replies` 3.
  return latestOfEach(answers, 'url')
    .slice(0, limit)
    .map((thread) => ({ ...thread, replies: answers.filter(({ url }) => url === thread.url).length }));
}

/**
 * Trimming comes first because the prefix is matched only at the start: " /u/Foo " becomes "foo",
 * and a missing author becomes an empty string.
 */
function redditName(author: unknown): string {
  return String(author ?? '')
    .trim()
    .replace(/^\/?u\//i, '')
    .toLowerCase();
}

// The people and posts that an agent on X or Threads has answered, and how long it remembers them.

import type { PublishItem } from '../../engine/engine.ts';
import {
  DAY,
  type DraftContext,
  type Iso,
  type Ms,
  type StateLogEntry,
  type ThreadNode,
  type ThreadsState,
  type XState,
} from '../../shared/shared.ts';
import { youngerThan } from './state-file.ts';

const REPLIED_KEPT_MS = 30 * DAY;
/** How long the author of an answered post is left alone. */
export const ANSWERED_PERSON_REST_MS = 7 * DAY;
const QUOTED_LENGTH = 1000;

/** Only strangers are left alone. People who write below the user's own posts get an answer. */
export const personRestFor = ({ sourceType }: DraftContext): Ms =>
  sourceType === 'owned-post-reply' ? 0 : ANSWERED_PERSON_REST_MS;

type Shared = Exclude<keyof XState & keyof ThreadsState, 'date' | 'securityThreats' | Research>;
type Research = 'postedCommitShas' | 'recentResearchUrls' | 'recentResearchTitles';
type FeedState = Required<Pick<XState, Shared>>;

/**
 * The part of the state that agents on X and Threads share; `today` is empty when the file is from another
 * day.
 */
export function feedState(stored: Partial<FeedState>, today: Partial<FeedState>): FeedState {
  return {
    lastActionAt: today.lastActionAt ?? null,
    lastGenericPostAt: today.lastGenericPostAt ?? null,
    interactedUsers: today.interactedUsers ?? [],
    log: today.log ?? [],

    replySearchOffset: stored.replySearchOffset ?? 0,
    repliedPostIds: youngerThan(REPLIED_KEPT_MS, stored.repliedPostIds),
    interactedUsersAt: youngerThan(ANSWERED_PERSON_REST_MS, stored.interactedUsersAt),
    ownedPosts: Array.isArray(stored.ownedPosts) ? stored.ownedPosts : [],
  };
}

export interface AnsweredTarget {
  id?: string;
  /** The author's name as the site writes it; absent when they were not answered. */
  author?: string;
}

/**
 * Records an answered post, so that it is not offered again today (`engaged`) or later, and its author is
 * left alone for a while.
 */
export function recordTarget(
  state: Pick<FeedState, 'interactedUsers' | 'interactedUsersAt' | 'repliedPostIds'>,
  engaged: string[],
  { id, author }: AnsweredTarget,
  at: Iso,
): void {
  if (id) {
    if (!engaged.includes(id)) engaged.push(id);
    state.repliedPostIds[id] = at;
  }
  const handle = author?.replace(/^@/, '');
  if (!handle) return;
  if (!state.interactedUsers.includes(handle)) state.interactedUsers.push(handle);
  state.interactedUsersAt[handle] = at;
}

/** Forgets that a person was answered, because the site refused the reply. */
export function forgetPerson(
  state: Pick<FeedState, 'interactedUsers' | 'interactedUsersAt'>,
  author: string,
): void {
  state.interactedUsers = state.interactedUsers.filter((handle) => handle !== author);
  delete state.interactedUsersAt[author];
}

/** A reply's entry in the activity log. */
export function aboutReply({ content: reply, context }: PublishItem): Omit<StateLogEntry, 'at'> {
  const { author = '', tweetUrl, postUrl: repliedToUrl = tweetUrl, tweetText, postText = '' } = context;
  const targetText = (tweetText || postText).slice(0, QUOTED_LENGTH);
  const thread: ThreadNode[] = [{ role: 'parent', author, text: targetText }];
  return { type: 'reply', author, reply, repliedToUrl, targetText, thread };
}

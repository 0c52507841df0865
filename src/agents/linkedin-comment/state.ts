// What the agent did today and on whose posts it commented, in the file that its runs, drafts, trials and the
// user share.

import {
  DAY,
  type DraftContext,
  type Iso,
  type LinkedinCommentState,
  linkedinSlug,
  todayKey,
  withoutEmpty,
} from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { oldestKept, stateFile, youngerThan } from '../common/common.ts';

const REPLIED_RETENTION_DAYS = 30;
const ENGAGED_PROFILE_RETENTION_DAYS = 30;

export type State = Required<LinkedinCommentState>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  const profiles = Object.entries(stored.interactedProfiles ?? {});
  const oldest = oldestKept(ENGAGED_PROFILE_RETENTION_DAYS * DAY);
  return {
    ...today,
    date,
    commentCount: today.commentCount ?? 0,
    lastActionAt: today.lastActionAt ?? null,
    engagedPostIds: today.engagedPostIds ?? [],
    keywordOffset: today.keywordOffset ?? 0,
    log: today.log ?? [],
    securityThreats: today.securityThreats ?? [],

    repliedPostIds: youngerThan(REPLIED_RETENTION_DAYS * DAY, stored.repliedPostIds),
    repliedPostKeys: youngerThan(REPLIED_RETENTION_DAYS * DAY, stored.repliedPostKeys),
    interactedProfiles: Object.fromEntries(profiles.filter(([, person]) => Date.parse(person?.at) >= oldest)),
  };
}

/** The keys of a post. Some search results show nothing but its text. */
export interface PostNames {
  postId?: string;
  contentKey?: string;
  url?: string | null;
}

/** The keys of a draft's post. If the user turned it down, or a trial found it, only the address is known. */
export const keysOf = ({ postUrl, postKey }: DraftContext): PostNames => ({
  url: postUrl,
  contentKey: postKey,
});

export function postIdentityKeys({ postId, contentKey, url }: PostNames): string[] {
  const id = postId || linkedin.postIdFromUrl(url ?? '');
  return withoutEmpty([...new Set([id && `act:${id}`, contentKey ?? ''])]);
}

/** True when the post was answered in the last weeks, under any of its keys. */
export function hasRepliedToPost({ repliedPostIds, repliedPostKeys }: State, post: PostNames): boolean {
  return postIdentityKeys(post).some(
    (key) => Object.hasOwn(repliedPostKeys, key) || Object.hasOwn(repliedPostIds, key.replace(/^act:/, '')),
  );
}

function rememberRepliedPost(state: State, post: PostNames, at: Iso): void {
  for (const key of postIdentityKeys(post)) {
    state.repliedPostKeys[key] = at;
    if (key.startsWith('act:')) state.repliedPostIds[key.slice('act:'.length)] = at;
  }
}

/** Records a post, so that it is not offered again. */
export function recordEngaged(state: State, post: PostNames, at: Iso): void {
  recordToday(state, post);
  rememberRepliedPost(state, post, at);
}

export function recordToday({ engagedPostIds }: State, post: PostNames): void {
  engagedPostIds.push(...postIdentityKeys(post).filter((key) => !engagedPostIds.includes(key)));
}

export interface CommentedPerson {
  name: string;
  profileUrl: string | null | undefined;
  /** The text of their post. */
  text: string;
  postUrl: string;
}

/** Records a person who got a comment. Agents that write messages read this list. */
export function recordPerson(state: State, { profileUrl, ...person }: CommentedPerson, at: Iso): void {
  const slug = linkedinSlug(profileUrl);
  if (!slug || !profileUrl) return;
  state.interactedProfiles[slug] = { ...person, profileUrl, at };
}

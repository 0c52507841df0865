// What agents on one account know of each other: whom the others already met, which profiles and
// threads they follow. Read afresh from their state files; whatever cannot be read is passed over.

import {
  type Agent,
  type AgentState,
  type EngagedInstagramUser,
  type EngagedLinkedInProfile,
  type EngagedRedditUser,
  type InstagramState,
  type LinkedinCommentState,
  linkedinProfileAt,
  linkedinSlug,
  normHandle,
  type PlatformKey,
  type RedditReplyState,
  type WatchProfile,
  type XState,
} from '../shared/shared.ts';
import { readJson } from './json-file.ts';
import type { Store } from './store.ts';

type Files = Pick<Store, 'loadAgents' | 'getStateFile'>;

const MOST_PEOPLE = 200;
const MONTH = 30 * 24 * 3600 * 1000;

export interface RecentRedditThread {
  url: string;
  title: string;
  subreddit: string;
  at: string;
  replies: number;
}

/** X handles that the other X agents dealt with, whatever their account. */
export function collectEngagedHandles(store: Files, exceptId: string): string[] {
  const others = agentsOf(store, ['twitter', 'twitter-post', 'twitter-reply'], exceptId);
  const met = gather(store, others, (state: XState) => (state.interactedUsers ?? []).map(normHandle));
  return [...new Set(met)].filter(Boolean).slice(0, MOST_PEOPLE);
}

/** How many other agents share an Instagram account, and with it the site's patience. */
export function countInstagramPeerAgents(store: Files, account: string, exceptId: string): number {
  return onInstagram(account, agentsOf(store, ['instagram', 'instagram-dm'], exceptId)).length;
}

/** People whose posts the account's comment agents answered, newest first. */
export function collectEngagedInstagramUsers(
  store: Files,
  account: string,
  exceptId: string,
): EngagedInstagramUser[] {
  const others = onInstagram(account, agentsOf(store, ['instagram'], exceptId));
  const met = gather(store, others, (state: InstagramState) =>
    Object.entries(state.interactedUsersAt ?? {}).map(([author, at]) => ({ handle: normHandle(author), at })),
  );
  const told = gather(store, others, (state: InstagramState) =>
    state.log.map((entry) => ({
      handle: normHandle(entry.author),
      at: entry.at,
      postUrl: entry.postUrl ?? entry.url,
      caption: entry.captionSnippet?.slice(0, 1200),
      comment: (entry.comment ?? entry.reply)?.slice(0, 500),
      hashtag: entry.hashtag as string | undefined,
    })),
  );
  const details = new Map(latest(told, 'handle').map((person) => [person.handle, person]));
  return latest([...met, ...told], 'handle')
    .filter(({ handle }) => handle && handle !== normHandle(account))
    .slice(0, MOST_PEOPLE)
    .map(({ handle, at }) => ({ ...details.get(handle), handle, at }));
}

/** The profiles that the account's comment agents watch, the most promising first. */
export function collectInstagramWatchlist(store: Files, account: string): WatchProfile[] {
  const watching = onInstagram(account, agentsOf(store, ['instagram']));
  const kept = new Map<string, WatchProfile>();
  for (const profile of gather(store, watching, (state: InstagramState) =>
    Object.entries(state.profileWatchlist ?? {}).map(([handle, profile]) => ({ ...profile, handle })),
  )) {
    const key = normHandle(profile.handle);
    if (key === normHandle(account) || profile.status === 'paused' || profile.status === 'inactive') continue;
    const known = kept.get(key);
    if (!known || inOrder(profile, known) < 0) kept.set(key, profile);
  }
  return [...kept.values()].sort(inOrder);
}

/** What the user pinned comes before everything that scores higher. */
const inOrder = (a: WatchProfile, b: WatchProfile) =>
  Number(b.pinned ?? false) - Number(a.pinned ?? false) ||
  (b.score ?? 0) - (a.score ?? 0) ||
  time(b.lastRelevantPostAt) - time(a.lastRelevantPostAt);

/**
 * People whose posts the comment agents of a LinkedIn account answered in the last 30 days, newest
 * first; those of every account when no handle is given.
 */
export function collectEngagedLinkedInProfiles(
  store: Files,
  account: string,
  exceptId: string,
): EngagedLinkedInProfile[] {
  const slug = (handle: unknown) => linkedinSlug(handle) ?? normHandle(handle);
  const others = agentsOf(store, ['linkedin-comment'], exceptId).filter(
    (agent) => !slug(account) || slug(agent.linkedinHandle) === slug(account),
  );
  const met = gather(store, others, (state: LinkedinCommentState) =>
    [
      // Older states have only the day's log.
      ...state.log.map(({ at, author, targetText, postUrl, profileUrl, thread }) => ({
        at,
        name: author,
        text: targetText || thread?.[0]?.text,
        postUrl,
        profileUrl: profileUrl || thread?.[0]?.profileUrl,
      })),
      ...Object.values(state.interactedProfiles ?? {}),
    ].flatMap(({ at, profileUrl, name, text, postUrl }) => {
      const address = linkedinProfileAt(profileUrl);
      if (!address || time(at) < Date.now() - MONTH) return [];
      return {
        at,
        slug: linkedinSlug(address),
        profileUrl: address,
        name: name ?? '',
        hook: (text ?? '').slice(0, 1000),
        sourceUrl: postUrl || null,
        engagedAt: at,
      };
    }),
  );
  return latest(met, 'slug')
    .slice(0, MOST_PEOPLE)
    .map(({ at: _at, slug: _slug, ...person }) => person);
}

/** Everybody who wrote in the threads that the reply agents answered in, newest first. */
export function collectEngagedRedditUsers(store: Files, exceptId: string): EngagedRedditUser[] {
  const others = agentsOf(store, ['reddit-reply'], exceptId);
  const met = gather(store, others, (state: RedditReplyState) =>
    state.log.flatMap(({ at, thread = [], subreddit = '', url = '' }) =>
      thread.map(({ author, text }) => ({
        at,
        username: redditName(author),
        subreddit,
        text: (text ?? '').slice(0, 800),
        url,
      })),
    ),
  );
  return latest(met, 'username')
    .filter(({ username }) => username && username !== '[deleted]')
    .slice(0, MOST_PEOPLE)
    .map(({ at: _at, ...person }) => person);
}

/** The threads that reply agents answered in, newest first. */
export function collectRecentRedditThreads(store: Files, limit = 20): RecentRedditThread[] {
  const answers = gather(store, agentsOf(store, ['reddit-reply']), (state: RedditReplyState) =>
    state.log.flatMap(({ url, title = '', subreddit = '', at }) =>
      url ? { url, title, subreddit, at } : [],
    ),
  );
  return latest(answers, 'url')
    .slice(0, limit)
    .map((thread) => ({ ...thread, replies: answers.filter(({ url }) => url === thread.url).length }));
}

function agentsOf(store: Files, platforms: PlatformKey[], exceptId?: string): Agent[] {
  try {
    // The agent of the time before there were several works on X and has no platform.
    const isOneOf = ({ platform = 'twitter' }: Partial<Agent>) => platforms.includes(platform);
    return store.loadAgents().filter((agent) => isOneOf(agent) && agent.id !== exceptId);
  } catch {
    return [];
  }
}

function onInstagram(account: string, agents: Agent[]): Agent[] {
  const handle = normHandle(account);
  return handle ? agents.filter((agent) => normHandle(agent.instagramHandle) === handle) : [];
}

function gather<State extends AgentState, Item>(
  store: Files,
  agents: Agent[],
  pick: (state: State) => Item[],
): Item[] {
  return agents.flatMap(({ id, platform }) => {
    try {
      const state = readJson<State>(store.getStateFile(id, platform));
      return state ? pick({ ...state, log: state.log ?? [] }) : [];
    } catch {
      return [];
    }
  });
}

/** One item for each value of `key`, the latest, newest first. */
function latest<Item extends { at: string }>(items: Item[], key: keyof Item): Item[] {
  const kept = new Map<unknown, Item>();
  for (const item of items) {
    const known = kept.get(item[key]);
    if (!known || time(item.at) >= time(known.at)) kept.set(item[key], item);
  }
  return [...kept.values()].sort((a, b) => time(b.at) - time(a.at));
}

function time(iso: string | null | undefined): number {
  return Date.parse(iso ?? '') || 0;
}

function redditName(author: unknown): string {
  return String(author ?? '')
    .trim()
    .replace(/^\/?u\//i, '')
    .toLowerCase();
}

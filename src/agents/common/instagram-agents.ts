// What the agents of an Instagram account know about each other: whom they answered, and whom they watch.

import {
  type Agent,
  type EngagedInstagramUser,
  type InstagramState,
  momentOf,
  normHandle,
  type WatchProfile,
} from '../../shared/shared.ts';
import { type AgentFiles, agentsOn, gatherMemories, latestOfEach, MAX_PEOPLE } from './other-agents.ts';

/** How many other agents share an Instagram account, and with it the site's limits. */
export function countInstagramPeerAgents(store: AgentFiles, account: string, exceptId: string): number {
  return onInstagram(account, agentsOn(store, ['instagram', 'instagram-dm'], exceptId)).length;
}

/** People whose posts the account's comment agents answered, newest first. */
export function collectEngagedInstagramUsers(
  store: AgentFiles,
  account: string,
  exceptId: string,
): EngagedInstagramUser[] {
  const others = onInstagram(account, agentsOn(store, ['instagram'], exceptId));
  const answered = gatherMemories(store, others, (state: InstagramState) =>
    Object.entries(state.interactedUsersAt ?? {}).map(([author, at]) => ({ handle: normHandle(author), at })),
  );
  const told = gatherMemories(store, others, (state: InstagramState) =>
    state.log.map((entry) => ({
      handle: normHandle(entry.author),
      at: entry.at,
      postUrl: entry.postUrl ?? entry.url,
      caption: entry.captionSnippet?.slice(0, 1200),
      comment: (entry.comment ?? entry.reply)?.slice(0, 500),
      hashtag: entry.hashtag as string | undefined,
    })),
  );
  const details = new Map(latestOfEach(told, 'handle').map((person) => [person.handle, person]));
  return latestOfEach([...answered, ...told], 'handle')
    .filter(({ handle }) => handle && handle !== normHandle(account))
    .slice(0, MAX_PEOPLE)
    .map(({ handle, at }) => ({ ...details.get(handle), handle, at }));
}

/** The profiles that the account's comment agents watch, the most promising first. */
export function collectInstagramWatchlist(store: AgentFiles, account: string): WatchProfile[] {
  const watching = onInstagram(account, agentsOn(store, ['instagram']));
  const kept = new Map<string, WatchProfile>();
  for (const profile of gatherMemories(store, watching, (state: InstagramState) =>
    Object.entries(state.profileWatchlist ?? {}).map(([handle, profile]) => ({ ...profile, handle })),
  )) {
    const key = normHandle(profile.handle);
    if (key === normHandle(account) || profile.status === 'paused' || profile.status === 'inactive') continue;
    const known = kept.get(key);
    if (!known || inOrder(profile, known) < 0) kept.set(key, profile);
  }
  return [...kept.values()].sort(inOrder);
}

/** Profiles that the user pinned come first, whatever their score. */
const inOrder = (a: WatchProfile, b: WatchProfile) =>
  Number(b.pinned ?? false) - Number(a.pinned ?? false) ||
  (b.score ?? 0) - (a.score ?? 0) ||
  momentOf(b.lastRelevantPostAt) - momentOf(a.lastRelevantPostAt);

function onInstagram(account: string, agents: Agent[]): Agent[] {
  const handle = normHandle(account);
  return handle ? agents.filter((agent) => normHandle(agent.instagramHandle) === handle) : [];
}

// The posts that an agent watches, in its own state file. Its runs, the user and other jobs also write to
// this file, so each change reads, changes and writes it in one step.

import type { AgentModule } from '../../engine/engine.ts';
import {
  type Agent,
  type AgentState,
  type Ms,
  type OwnedPostRecord,
  watchedSite,
} from '../../shared/shared.ts';
import type { ownPosts } from '../../sites/sites.ts';
import type { Store } from '../../store/store.ts';
import { isSamePost, type StopReason, stopRecord } from './records.ts';

export type WatchingModule = Pick<AgentModule, 'loadState' | 'saveState' | 'answers' | 'publishers'>;
export type WatchingModules = Record<ownPosts.OwnPostSite, WatchingModule>;

type State = AgentState & { ownedPosts: OwnedPostRecord[] };
export type PostKey = Pick<OwnedPostRecord, 'platform' | 'postId'>;

export interface WatchedPosts {
  posts(): OwnedPostRecord[];
  /** Nothing is written when `change` returns false. */
  change(change: (state: State) => unknown): void;
  /** Does nothing when the post is not there any more. */
  update(post: PostKey, change: (record: OwnedPostRecord) => void): void;
  /** Stops watching posts, and returns how many were stopped. */
  stop(reason: StopReason, which?: (record: OwnedPostRecord) => boolean): number;
}

export function watchedPosts(
  store: Pick<Store, 'getStateFile'>,
  modules: WatchingModules,
  agent: Pick<Agent, 'id' | 'platform'>,
): WatchedPosts {
  const module = modules[watchedSite(agent) ?? 'twitter'];
  const file = store.getStateFile(agent.id, agent.platform);
  const load = () => module.loadState(file) as State;
  const watched: WatchedPosts = {
    posts: () => load().ownedPosts,
    change(change) {
      const state = load();
      if (change(state) !== false) module.saveState(file, state);
    },
    update(post, change) {
      watched.change(({ ownedPosts }) => {
        const record = ownedPosts.find((known) => isSamePost(known, post));
        if (record) change(record);
        return record !== undefined;
      });
    },
    stop(reason, which = () => true) {
      let stopped = 0;
      watched.change(({ ownedPosts }) => {
        const active = ownedPosts.filter((record) => record.status === 'active' && which(record));
        const now: Ms = Date.now();
        for (const record of active) stopRecord(record, reason, now);
        stopped = active.length;
        return stopped > 0;
      });
      return stopped;
    },
  };
  return watched;
}

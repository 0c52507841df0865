// What the shell needs from the run engine, and the state of the agents as the pages see it.

import type { Engine } from '../engine/engine.ts';
import { type Agent, type AgentState, type LiveAgent, type LiveState, todayKey } from '../shared/shared.ts';
import { fileStamp, inChunks, type Store } from '../store/store.ts';

export type Automation = Pick<
  Engine,
  | 'loadAgentState'
  | 'live'
  | 'startAgentScheduler'
  | 'stopAgentScheduler'
  | 'startSchedulersAfterInit'
  | 'tellRuns'
  | 'queue'
  | 'releaseRuns'
  | 'missedBySleep'
  | 'holdForEditing'
>;

export function createLiveAgents(store: Store, automation: Automation) {
  const known = new Map<string, { version: string; state: LiveState }>();

  /** The state of an agent as the pages see it. Cached until the state file or the date changes. */
  function stateOf(agent: Pick<Agent, 'id' | 'platform'>): LiveState {
    const version = `${todayKey()} ${agent.platform} ${fileStamp(store.getStateFile(agent.id, agent.platform))}`;
    const last = known.get(agent.id);
    if (last?.version === version) return last.state;
    const state = shownOf(automation.loadAgentState(agent));
    known.set(agent.id, { version, state });
    return state;
  }

  return {
    stateOf,
    async all(): Promise<LiveAgent[]> {
      await inChunks(store.loadAgents(), stateOf);
      // Load the agents again, since they may have changed in the meantime.
      return store.loadAgents().map((agent) => ({
        ...agent,
        state: stateOf(agent),
        ...automation.live(agent.id),
      }));
    },
  };
}

export type LiveAgents = ReturnType<typeof createLiveAgents>;

/**
 * What the agent cards show: counters and the watched posts. The people and texts that an agent remembers are
 * much more data, and are not sent to the page.
 */
function shownOf(state: AgentState): LiveState {
  const { ownedPosts, publishedPosts } = state as LiveState;
  const plain = Object.entries(state).filter(([, value]) => typeof value !== 'object');
  return {
    ...(Object.fromEntries(plain) as unknown as AgentState),
    log: [],
    ...(publishedPosts && { publishedPosts }),
    ...(Array.isArray(ownedPosts) && {
      ownedPosts: ownedPosts.map((post) => ({
        ...post,
        seenReplyIds: {},
        observedReplyIds: {},
        answeredAuthors: {},
      })),
    }),
  };
}

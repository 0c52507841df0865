// What the shell asks of the run engine, and what pages see of the agents' day.

import type { Engine } from '../engine/engine.ts';
import { type Agent, type AgentState, type LiveAgent, type LiveState, todayKey } from '../shared/shared.ts';
import { fileStamp, inTurns, type Store } from '../store/store.ts';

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

  /** What the pages see of an agent's day, worked out again when the state file or the day has changed. */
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
      await inTurns(store.loadAgents(), stateOf);
      // Read afresh, since much can have changed meanwhile.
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
 * What agent cards show: counts and the posts that are watched. The people and texts that an agent remembers
 * are far more, and stay here.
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

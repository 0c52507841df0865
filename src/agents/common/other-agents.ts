// Agents read each other's state files to find out whom the others have answered.

import { type Agent, type AgentState, momentOf, type PlatformKey } from '../../shared/shared.ts';
import { readState, type Store } from '../../store/store.ts';

export type AgentFiles = Pick<Store, 'loadAgents' | 'getStateFile'>;

/** More people would only make runs slower. */
export const MAX_PEOPLE = 200;

/** The agents on one of these platforms. */
export function agentsOn(store: AgentFiles, platforms: PlatformKey[], exceptId?: string): Agent[] {
  try {
    // The oldest agents have no platform: they were all on X.
    const isOneOf = ({ platform = 'twitter' }: Partial<Agent>) => platforms.includes(platform);
    return store.loadAgents().filter((agent) => isOneOf(agent) && agent.id !== exceptId);
  } catch {
    return [];
  }
}

/** What the agents remember, read from their files now; a file that cannot be read is skipped. */
export function gatherMemories<State extends AgentState, Item>(
  store: AgentFiles,
  agents: Agent[],
  pick: (state: State) => Item[],
): Item[] {
  return agents.flatMap(({ id, platform }) => {
    try {
      const state = readState<State>(store.getStateFile(id, platform));
      return state ? pick(state) : [];
    } catch {
      return [];
    }
  });
}

/** The latest item for each value of `key`, newest first. */
export function latestOfEach<Item extends { at: string }>(items: Item[], key: keyof Item): Item[] {
  const kept = new Map<unknown, Item>();
  for (const item of items) {
    const known = kept.get(item[key]);
    if (!known || momentOf(item.at) >= momentOf(known.at)) kept.set(item[key], item);
  }
  return [...kept.values()].sort((a, b) => momentOf(b.at) - momentOf(a.at));
}

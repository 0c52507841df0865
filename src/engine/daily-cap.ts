// What an agent's day holds already, of how much.

import {
  type Agent,
  type AgentState,
  type DayCounts,
  type DraftType,
  dailyLimit,
  platformFacts,
} from '../shared/shared.ts';
import type { Store } from '../store/store.ts';
import type { DailyCap } from './agent-services.ts';
import { type AgentModules, moduleFor } from './module.ts';

/** The limit that a text of this type counts against. */
export function dailyLimitOf(platform: string, type: DraftType) {
  const facts = platformFacts(platform);
  return type === 'post' ? facts?.posts : facts?.replies;
}

/** Undefined where nothing limits the agent, or nobody can tell: that keeps no text from going out. */
export function dailyCapFor(
  store: Pick<Store, 'getStateFile'>,
  modules: AgentModules,
  agent: Agent,
  { type }: { type: DraftType },
): DailyCap | undefined {
  const daily = dailyLimitOf(agent.platform, type);
  if (!daily?.count) return undefined;
  try {
    const file = store.getStateFile(agent.id, agent.platform);
    const state = moduleFor(modules, agent.platform)?.loadState(file) as (AgentState & DayCounts) | undefined;
    if (!state) return undefined;
    const count = state[daily.count] ?? 0;
    const limit = dailyLimit(agent, daily);
    return { count, limit, label: daily.label, reached: count >= limit };
  } catch {
    return undefined;
  }
}

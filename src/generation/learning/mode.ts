// How quickly an agent learns.

import type { LearningMode } from '../../shared/shared.ts';
import { findAgent, type Store } from '../../store/store.ts';

type Agents = Pick<Store, 'loadAgents' | 'loadDefaults'>;

export function asLearningMode(value: unknown): LearningMode {
  return value === 'cautious' || value === 'off' ? value : 'adaptive';
}

export function defaultLearningMode(store: Agents): LearningMode {
  return asLearningMode(store.loadDefaults().learningMode);
}

/** The agent's own mode, or otherwise the default one. Also works for an agent that is not saved yet. */
export function learningModeOf(store: Agents, agentId: string): LearningMode {
  const own = findAgent(store, agentId)?.learningMode;
  return own ? asLearningMode(own) : defaultLearningMode(store);
}

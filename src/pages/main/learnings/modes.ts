// How much each agent learns. Loaded once, so that the switch for teaching can be shown immediately.

import type { LearningMode } from '../../../shared/shared.ts';

export const modes = {
  /** The default mode. */
  standard: 'adaptive' as LearningMode,
  own: new Map<string, LearningMode>(),
};

export async function primeLearningMode(agentId: string): Promise<LearningMode> {
  const known = modes.own.get(agentId);
  if (known) return known;
  const { mode } = await readLearningMode(agentId);
  modes.own.set(agentId, mode);
  return mode;
}

/** Without an agent, the default mode for new agents. If it cannot be loaded, agents count as learning. */
export async function readLearningMode(agentId?: string) {
  const answer = await tarvo.getLearningMode({ agentId }).catch(() => undefined);
  return { ...answer, mode: answer?.mode ?? ('adaptive' as const) };
}

export function learningModeOf(agentId: string): LearningMode {
  return modes.own.get(agentId) ?? modes.standard;
}

/**
 * Whether the agent learns from an edit unless the user switches that off; undefined when the user is not
 * asked.
 */
export function teachesByDefault(agentId: string): boolean | undefined {
  const mode = learningModeOf(agentId);
  return mode === 'off' ? undefined : mode === 'adaptive';
}

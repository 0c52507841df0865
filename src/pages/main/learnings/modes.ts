// How much each agent learns. The modes are read once, so that a switch for teaching can be drawn at once.

import type { LearningMode } from '../../../shared/shared.ts';

export const modes = {
  /** The mode of agents that have none of their own. */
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

/** Without an agent: the mode that new agents follow. If it cannot be read, the agent counts as learning. */
export async function readLearningMode(agentId?: string) {
  const answer = await tarvo.getLearningMode({ agentId }).catch(() => undefined);
  return { ...answer, mode: answer?.mode ?? ('adaptive' as const) };
}

export function learningModeOf(agentId: string): LearningMode {
  return modes.own.get(agentId) ?? modes.standard;
}

/**
 * Whether an edit teaches the agent unless the user says otherwise; undefined where the user is not asked.
 */
export function teachesByDefault(agentId: string): boolean | undefined {
  const mode = learningModeOf(agentId);
  return mode === 'off' ? undefined : mode === 'adaptive';
}

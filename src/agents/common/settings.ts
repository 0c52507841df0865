// Settings that several kinds of agents read alike.

import type { Agent } from '../../shared/shared.ts';

/** How the agent writes, and what for. */
export function writingStyle(agent: Agent, defaultTone = 'helpful') {
  return {
    replyTone: agent.replyTone || defaultTone,
    agentGoal: agent.agentGoal || 'build-authority',
    brandMentionMode: agent.brandMentionMode || 'off',
    mentionPhrase: agent.mentionPhrase || '',
  };
}

/** The texts of a list as it is stored: files of other versions hold other things as well. */
export function withoutEmpty(texts: unknown): string[] {
  return Array.isArray(texts) ? texts.map((text) => String(text ?? '').trim()).filter(Boolean) : [];
}

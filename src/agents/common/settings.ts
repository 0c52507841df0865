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

export function withoutEmpty(texts: string[] = []): string[] {
  return texts.map((text) => text.trim()).filter(Boolean);
}

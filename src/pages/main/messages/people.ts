// Which agents write messages, and how the people they write to are named.

import { type LiveAgent, type OutreachMessage, platformFacts } from '../../../shared/shared.ts';
import { isLiveAgent, state } from '../state.ts';

/** E-mail agents are left out, since e-mail has a queue of its own. */
export function isWriter(agent: LiveAgent): boolean {
  const facts = platformFacts(agent.platform);
  return isLiveAgent(agent) && facts?.purpose === 'message' && facts.channel !== 'email';
}

export function writers(): LiveAgent[] {
  return [...state.agentsMap.values()].filter(isWriter);
}

/** The person's address as the site writes it: "u/bea", "linkedin.com/in/bea". */
export function address(platform: string, handle: string): string {
  return (platformFacts(platform)?.account?.prefix ?? '@') + handle.replace(/^@/, '');
}

export function addressOf({ agentId, platform, handle }: OutreachMessage): string {
  return address(state.agentsMap.get(agentId)?.platform ?? platform, handle);
}

/** Says that another agent has a message for this person, in words that hold even if it was sent since. */
export function alsoWritten({
  status,
}: Partial<NonNullable<OutreachMessage['crossAgentWarning']>>): string | null {
  return status === 'pending_review' || status === 'approved' ? 'has a message for this person too' : null;
}

// Which agents write messages, and how their recipients' names are shown.

import { type LiveAgent, type OutreachMessage, platformFacts } from '../../../shared/shared.ts';
import { isLiveAgent, state } from '../state.ts';

/** E-mail agents are left out, since e-mails have their own queue. */
export function isWriter(agent: LiveAgent): boolean {
  const facts = platformFacts(agent.platform);
  return isLiveAgent(agent) && facts?.purpose === 'message' && facts.channel !== 'email';
}

export function writers(): LiveAgent[] {
  return [...state.agentsMap.values()].filter(isWriter);
}

/** The person's address in the site's form: "u/bea", "linkedin.com/in/bea". */
export function address(platform: string, handle: string): string {
  return (platformFacts(platform)?.account?.prefix ?? '@') + handle.replace(/^@/, '');
}

export function addressOf({ agentId, platform, handle }: OutreachMessage): string {
  return address(state.agentsMap.get(agentId)?.platform ?? platform, handle);
}

/**
 * Tells that another agent has a message for this person. The wording also fits if it was sent in the
 * meantime.
 */
export function alsoWritten({
  status,
}: Partial<NonNullable<OutreachMessage['crossAgentWarning']>>): string | null {
  return status === 'pending_review' || status === 'approved' ? 'has a message for this person too' : null;
}

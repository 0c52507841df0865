// The texts about agents in the sidebar.

import type { LiveAgent, PageUser } from '../../shared/shared.ts';
import { agentName } from './agent-name.ts';
import { isLiveAgent } from './state.ts';

type Listed = Pick<LiveAgent, 'id' | 'platform' | 'personaName' | 'isDraft' | 'isOutreachProfile'> &
  Partial<Pick<LiveAgent, 'schedulerOn'>>;

/** The agents in the order of the sidebar, with unfinished ones last. */
export function listed<A extends Listed>(agents: Iterable<A>): A[] {
  const all = [...agents].filter((agent) => !agent.isOutreachProfile);
  return [...all.filter((agent) => !agent.isDraft), ...all.filter((agent) => agent.isDraft)];
}

/** One sentence about the agents that are using the browser; null when there are none. */
export function liveLine(agents: Iterable<Listed>, runningIds: ReadonlySet<string>): string | null {
  const running = [...agents].filter((agent) => runningIds.has(agent.id));
  if (running.length === 0) return null;
  const name = agentName(running[0]);
  return running.length === 1 ? `${name} is running` : `${name} and ${running.length - 1} more running`;
}

export function agentsSummary(agents: Iterable<Listed>): string {
  const live = [...agents].filter(isLiveAgent);
  if (live.length === 0) return '';
  const scheduled = live.filter((agent) => agent.schedulerOn).length;
  return `${live.length} ${live.length === 1 ? 'agent' : 'agents'} · ${scheduled} scheduled`;
}

export function initials(user: PageUser | null): string {
  const words = (user?.name || user?.email || '').split(/[\s@._-]+/).filter(Boolean);
  const letters = words
    .slice(0, 2)
    .map((word) => String.fromCodePoint(word.codePointAt(0) ?? 63).toUpperCase());
  return letters.join('') || '?';
}

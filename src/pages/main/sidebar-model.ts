// What the sidebar says about the agents, worked out from their records.

import type { LiveAgent, PageUser } from '../../shared/shared.ts';
import { isLiveAgent } from './state.ts';

export type RowStatus = 'busy' | 'warn' | 'on' | 'off' | 'draft';

export const STATUS_TITLES: Record<RowStatus, string> = {
  busy: 'Running now',
  warn: 'Needs you',
  on: 'Scheduled',
  off: 'Paused',
  draft: 'Setup not finished',
};

type Listed = Pick<LiveAgent, 'id' | 'platform' | 'personaName' | 'isDraft' | 'isOutreachProfile'> &
  Partial<Pick<LiveAgent, 'schedulerOn' | 'healthReason' | 'rateLimitedUntil'>>;

export interface SidebarRow {
  id: string;
  name: string;
  platform: string;
  status: RowStatus;
  title: string;
  isDraft: boolean;
}

export function agentStatus(
  agent: Listed,
  { running = false, now = Date.now() } = {},
): Exclude<RowStatus, 'draft'> {
  if (running) return 'busy';
  if (agent.healthReason || (agent.rateLimitedUntil ?? 0) > now) return 'warn';
  return agent.schedulerOn ? 'on' : 'off';
}

/** Unfinished agents come last. */
export function agentRows(
  agents: Iterable<Listed>,
  { runningIds = new Set() as ReadonlySet<string>, now = Date.now() } = {},
): SidebarRow[] {
  const listed = [...agents].filter((agent) => !agent.isOutreachProfile);
  const row = (agent: Listed, status: RowStatus): SidebarRow => ({
    id: agent.id,
    name: displayName(agent),
    platform: agent.platform ?? '',
    status,
    title: STATUS_TITLES[status],
    isDraft: status === 'draft',
  });
  return [
    ...listed
      .filter((agent) => !agent.isDraft)
      .map((agent) => row(agent, agentStatus(agent, { running: runningIds.has(agent.id), now }))),
    ...listed.filter((agent) => agent.isDraft).map((agent) => row(agent, 'draft')),
  ];
}

/** Who uses the browser; null while nobody does. */
export function liveLine(agents: Iterable<Listed>, runningIds: ReadonlySet<string>): string | null {
  const running = [...agents].filter((agent) => runningIds.has(agent.id));
  if (running.length === 0) return null;
  const name = displayName(running[0]);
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

function displayName(agent: Listed): string {
  return agent.personaName?.trim() || agent.platform || 'Agent';
}

// Decides which cards the Agents tab shows, and which one is highlighted.

import { type AgentFilter, isHumanInLoop, normalizeFilter } from '../agent-groups.ts';
import { agentChanged, state } from '../state.ts';
import { activateTab } from '../tabs.ts';

/**
 * Keeps the filter and the highlighted card in one shared object that the cards read while they
 * are drawn. The filter is written to sessionStorage at each change and read back on load, so it
 * outlives a reload but not the session. The highlight is only in memory and ends by a timer.
 */
const FILTER_KEY = 'tarvo-agent-view-filter';
const HIGHLIGHT_MS = 2500;

export const view = {
  filter: normalizeFilter(sessionStorage.getItem(FILTER_KEY)),
  highlighted: null as string | null,
};

export function setFilter(filter: AgentFilter): void {
  view.filter = filter;
  sessionStorage.setItem(FILTER_KEY, filter);
}

/** Shows an agent's card, even if it was hidden by a filter. */
export function showAgentCard(agentId: string): void {
  // The filter is widened only if it would hide the card: an "auto" agent under the filter "human"
  // switches it to "all".
  const agent = state.agentsMap.get(agentId);
  const group = agent && isHumanInLoop(agent) ? 'human' : 'auto';
  if (view.filter !== group) setFilter('all');
  activateTab('dashboard');
  highlight(agentId);
  document.getElementById(`agent-card-${agentId}`)?.scrollIntoView({ block: 'center' });
}

let fading: ReturnType<typeof setTimeout> | undefined;

function highlight(agentId: string | null): void {
  // Without this, the timer of an earlier highlight would end the new one too soon.
  clearTimeout(fading);
  const before = view.highlighted;
  view.highlighted = agentId;
  // Both cards are reported as changed, the old one to lose its mark and the new one to get it.
  // The timer calls this again with null, which only removes the mark.
  for (const id of [before, agentId]) if (id) agentChanged(id);
  if (agentId) fading = setTimeout(highlight, HIGHLIGHT_MS, null);
}

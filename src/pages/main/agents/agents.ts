// The Agents tab.

import { html } from 'lit-html';
import { appLogo, emptyState, loadingState, region } from '../../kit/kit.ts';
import { agentsSummary } from '../sidebar-model.ts';
import { isLiveAgent, onAgentsChange, state } from '../state.ts';
import { activateTab, type MainTab, tabHeader } from '../tabs.ts';

export const agentsTab: MainTab = {
  key: 'dashboard',
  label: 'Agents',
  icon: 'users',
  content: () => html`${header()}${list()}`,
};

export function startAgents(): void {
  onAgentsChange(() => {
    header.draw();
    list.draw();
  });
}

/** The onboarding page takes the window, for a new agent. */
export function startNewAgent(): void {
  tarvo.addAgent();
}

/** Brings the user to an agent's card. */
export function showAgentCard(_agentId: string): void {
  activateTab('dashboard');
}

const header = region(() =>
  tabHeader(
    'Agents',
    html`<span id="agents-summary">${agentsSummary(state.agentsMap.values())}</span>`,
    html`<button class="button primary" id="btn-add-agent" @click=${startNewAgent}>Add agent</button>`,
  ),
);

const list = region(() => {
  if (!state.ready) return loadingState();
  if ([...state.agentsMap.values()].some(isLiveAgent)) {
    return emptyState({ icon: 'users', text: 'Cards for your agents are still to come.' });
  }
  return html`<div id="empty-agents" class="card">${emptyState({
    art: appLogo(44),
    title: 'No agents yet',
    text: 'Create your first agent to start posting on autopilot.',
    action: html`<button class="button primary" id="btn-add-agent-empty" @click=${startNewAgent}>Create agent</button>`,
  })}</div>`;
});

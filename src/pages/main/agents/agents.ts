// The Agents tab: every agent as a card, the unfinished ones last.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { LiveAgent } from '../../../shared/shared.ts';
import { appLogo, emptyState, loadingState, region, tabs } from '../../kit/kit.ts';
import { type AgentFilter, isHumanInLoop, partitionAgents } from '../agent-groups.ts';
import { agentsSummary } from '../sidebar-model.ts';
import { onAgentsChange, state } from '../state.ts';
import { type MainTab, tabHeader } from '../tabs.ts';
import { agentCard } from './card.ts';
import { setFilter, showAgentCard, view } from './view.ts';
import './agents.css';

export { deleteItem, duplicateItem, editItem, modeItem, stopButton } from './agent-actions.ts';
export { blockedBanner } from './blocked-banner.ts';
export { researchBadge } from './card.ts';
export { type CardLists, type DayCount, setOnCards } from './card-lists.ts';
export { failureBanner } from './failure-banner.ts';
export { healthBanner } from './health-banner.ts';
export { loginBanner } from './login-banner.ts';
export { showAgentCard } from './view.ts';

export const agentsTab: MainTab = {
  key: 'dashboard',
  label: 'Agents',
  icon: 'users',
  // The header and the list are separate regions, so the summary can be drawn again without
  // touching the cards.
  content: () => html`${header()}${list()}`,
};

export function startAgents(): void {
  onAgentsChange((agentId) => {
    header.draw();
    const agent = agentId && state.agentsMap.get(agentId);
    // One card is drawn alone only if it stays in its group. If an agent switches from auto to
    // review, `placed` still says 'auto' while `group` says 'human', so the whole list is drawn.
    // The same happens for a new agent, which `placed` does not contain, and for a deleted one,
    // which the map no longer has.
    if (agent && placed.get(agentId) === group(agent)) agentCard.draw(agentId);
    else drawList();
  });
  tarvo.onInit(({ highlightAgentId }) => {
    if (highlightAgentId) showAgentCard(highlightAgentId);
  });
}

/** Opens the set-up in this window, for a new agent. */
export function startNewAgent(): void {
  tarvo.addAgent();
}

const header = region(() => {
  const summary = agentsSummary(state.agentsMap.values());
  // While there are no agents, the main button is in the middle of the page.
  const look = summary ? 'primary' : '';
  return tabHeader(
    'Agents',
    html`<span id="agents-summary">${summary}</span>`,
    html`<button class="button ${look}" id="btn-add-agent" @click=${startNewAgent}>Add agent</button>`,
  );
});

/** Which group each card is in. */
let placed = new Map<string, string>();

/**
 * Being a draft comes first, so an unfinished agent counts as 'drafts' whatever its mode is.
 * `list` and the listener in `startAgents` must both use this function, or their comparison would
 * mean nothing.
 */
function group(agent: LiveAgent): string {
  if (agent.isDraft) return 'drafts';
  return isHumanInLoop(agent) ? 'human' : 'auto';
}

const list = region(() => {
  if (!state.ready) return loadingState();
  // Rebuilt with each drawing of the list, so that it matches the cards on the page. It covers
  // every agent in the map, even a profile that no section shows.
  placed = new Map([...state.agentsMap.values()].map((agent) => [agent.id, group(agent)]));
  const { auto, human } = partitionAgents(state.agentsMap.values());
  // `partitionAgents` has left the drafts out, so they are collected here. The filter above the
  // sections does not apply to them.
  const drafts = [...state.agentsMap.values()].filter((agent) => agent.isDraft && !agent.isOutreachProfile);
  return html`
    ${auto.length + human.length > 0 ? sections(auto, human) : noAgents()}
    ${drafts.length > 0 ? draftSection(drafts) : nothing}`;
});

function sections(auto: LiveAgent[], human: LiveAgent[]) {
  const { filter } = view;
  // With 'all' this stays false, because `sections` is only called when there is at least one
  // finished agent. With three auto agents, no human ones and the filter 'human', both sections
  // are hidden and the message explains the empty page.
  const isEmpty = (filter === 'auto' && auto.length === 0) || (filter === 'human' && human.length === 0);
  return html`
    <div id="agents-view-filter">${tabs<AgentFilter>({
      label: 'Which agents to show',
      look: 'segments',
      selected: filter,
      select(chosen) {
        setFilter(chosen);
        list.draw();
      },
      tabs: [
        { key: 'all', label: 'All', count: auto.length + human.length, countId: 'ag-tab-count-all' },
        { key: 'auto', label: 'Auto', count: auto.length, countId: 'ag-tab-count-auto' },
        { key: 'human', label: 'Human in loop', count: human.length, countId: 'ag-tab-count-human' },
      ],
    })}</div>
    <div id="agents-sections">
      ${section('auto', 'Auto', auto)} ${section('human', 'Human in loop', human)}
      ${isEmpty ? html`<p id="agents-filter-empty">No agents in this view.</p>` : nothing}
    </div>`;
}

function section(key: 'auto' | 'human', title: string, agents: LiveAgent[]) {
  // A section that is filtered out is only hidden. Its cards stay in the page, and changing the
  // filter does not create them again.
  const shown = agents.length > 0 && (view.filter === 'all' || view.filter === key);
  return html`<section id="agents-${key}-section" aria-labelledby="agents-${key}-title" ?hidden=${!shown}>
    <h2 id="agents-${key}-title">${title} <span id="agents-${key}-count" class="count">${agents.length}</span></h2>
    ${cards(`agents-${key}-grid`, agents)}
  </section>`;
}

function draftSection(drafts: LiveAgent[]) {
  return html`<section id="drafts-section" aria-labelledby="drafts-title">
    <h2 id="drafts-title">Drafts</h2>
    <p>Agents whose setup is not finished.</p>
    ${cards('drafts-grid', drafts)}
  </section>`;
}

function cards(gridId: string, agents: LiveAgent[]) {
  // Keyed by id, so that a card keeps its element, and with it the focus, when others in the same
  // grid come or go. Each grid has its own `repeat`, so a card cannot keep its element when it
  // moves to another grid.
  return html`<div id=${gridId} class="agent-cards">${repeat(
    agents,
    ({ id }) => id,
    ({ id }) => html`<div class="agent">${agentCard(id)}</div>`,
  )}</div>`;
}

function noAgents() {
  return html`<div id="empty-agents" class="card">${emptyState({
    art: appLogo(44),
    title: 'No agents yet',
    text: 'Create your first agent to start posting on autopilot.',
    action: html`<button class="button primary" id="btn-add-agent-empty" @click=${startNewAgent}>Create agent</button>`,
  })}</div>`;
}

/**
 * A card that moves to the other group is created again, and others may be removed, so the focus has to be
 * restored nearby.
 */
function drawList(): void {
  // The neighbours are looked up before drawing, since a removed cell has none. Their ids are kept
  // instead of the elements, because a card that changes its group gets a new element with the
  // same id.
  const cell = document.activeElement?.closest('.agent');
  const near = [cell, cell?.nextElementSibling, cell?.previousElementSibling].map(
    (one) => one?.querySelector('.agent-card')?.id,
  );
  list.draw();
  // Nothing to restore if the focus was not in a card, or if its cell is still in the page.
  if (!cell || cell.isConnected) return;
  // The first id that still exists wins: the card itself if it has moved, then the next one, then
  // the previous one. After the last card of a grid is deleted, that is the card before it.
  const again = near.map((id) => id && document.getElementById(id)).find(Boolean);
  if (again) again.focus({ preventScroll: true });
}

// The left column: tabs, agents, who is using the browser, and the account.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { appLogo, icon, platformTile, region } from '../../kit/kit.ts';
import { showAgentCard, startNewAgent } from '../agents/agents.ts';
import { agentRows, liveLine, type SidebarRow } from '../sidebar-model.ts';
import { onAgentsChange, state } from '../state.ts';
import { activateTab, tabNavigation } from '../tabs.ts';
import { profile } from './profile.ts';
import { updatePill } from './update-pill.ts';
import './sidebar.css';

export const sidebar = region(
  () => html`<aside class="sidebar">
    <p class="word-mark">${appLogo()}Tarvo AI</p>
    ${tabNavigation()} ${agents()}
    <footer>${updatePill()} ${liveRow()} ${profile()}</footer>
  </aside>`,
);

export function startSidebar(): void {
  onAgentsChange((agentId) => {
    if (agentId) agentRow.draw(agentId);
    else agents.draw();
    liveRow.draw();
  });
}

let expanded = true;

const agents = region(
  () => html`<section class="sidebar-agents" aria-label="Your agents">
    <header>
      <button id="sb-agents-toggle" aria-expanded=${expanded} aria-controls="sb-agents" @click=${toggle}>
        Your agents${icon('chev')}
      </button>
      <button
        id="btn-sb-add-agent"
        class="icon-button quiet small"
        aria-label="New agent"
        data-tip="New agent"
        @click=${startNewAgent}
      >${icon('plus')}</button>
    </header>
    <div id="sb-agents" ?hidden=${!expanded}>${state.ready ? rows() : nothing}</div>
  </section>`,
);

function toggle(): void {
  expanded = !expanded;
  agents.draw();
}

function rows() {
  const all = agentRows(state.agentsMap.values());
  if (all.length === 0) return html`<p class="faint">No agents yet</p>`;
  return repeat(
    all,
    ({ id }) => id,
    ({ id }) => agentRow(id),
  );
}

const agentRow = region((agentId: string) => {
  const agent = state.agentsMap.get(agentId);
  const [row] = agentRows(agent ? [agent] : [], { runningIds: state.sidebarRunningIds });
  if (!row) return nothing;
  return html`<button
    class="agent-row ${row.status}"
    data-tip="${row.name} · ${row.title}"
    @click=${() => open(row)}
  >${platformTile(row.platform, dot(row))}<span class="cut">${row.name}</span>${flag(row)}</button>`;
});

function open({ id, isDraft }: SidebarRow): void {
  if (isDraft) tarvo.openOnboarding(id);
  else showAgentCard(id);
}

const DOTS = { busy: 'good live', warn: 'bad', on: 'good', off: '' };

function dot({ status, title }: SidebarRow) {
  return status === 'draft'
    ? nothing
    : html`<i class="dot ${DOTS[status]}" role="img" aria-label=${title}></i>`;
}

function flag({ status }: SidebarRow) {
  // Its dot has said so.
  if (status === 'warn') return html`<span class="needs-you" aria-hidden="true">Needs you</span>`;
  return status === 'draft' ? html`<span class="badge">Draft</span>` : nothing;
}

const liveRow = region(() => {
  const line = liveLine(state.agentsMap.values(), state.sidebarRunningIds);
  if (!line) return nothing;
  return html`<button id="sb-live" @click=${() => activateTab('browser')}>
    <i class="dot good live"></i><span class="line" data-tip=${line}>${line}</span><span class="watch">Watch${icon('right')}</span>
  </button>`;
});

// The sidebar: tabs, agents, who is using the browser, and the account.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { appLogo, icon, platformTile, region } from '../../kit/kit.ts';
import { showActionsPane } from '../actions/actions.ts';
import { agentName } from '../agent-name.ts';
import { CONDITIONS, condition } from '../agent-state.ts';
import { showAgentCard, startNewAgent } from '../agents/agents.ts';
import { listed, liveLine } from '../sidebar-model.ts';
import { onAgentsChange, runningIds, state } from '../state.ts';
import { tabNavigation } from '../tabs.ts';
import { profile } from './profile.ts';
import { updatePill } from './update-pill.ts';
import './sidebar.css';

/**
 * Puts together the tabs, the list of agents and a footer with the update notice, the running
 * agents and the account. The list, each agent's row and the live line are regions of their own,
 * so a change can be drawn without the rest. `startSidebar` subscribes to changes of agents and
 * passes each one to the regions it affects. The data itself is read from `state` at drawing time.
 */
export const sidebar = region(
  () => html`<aside class="sidebar">
    <p class="word-mark">${appLogo()}Tarvo AI</p>
    ${tabNavigation()} ${agents()}
    <footer>${updatePill()} ${liveRow()} ${profile()}</footer>
  </aside>`,
);

export function startSidebar(): void {
  onAgentsChange((agentId) => {
    // An id means that one agent changed, so its row is enough. Null means that all were loaded,
    // and the list may have gained, lost or reordered rows.
    if (agentId) agentRow.draw(agentId);
    else agents.draw();
    // Needed in both cases, since the line depends on the runs and names of all agents.
    liveRow.draw();
  });
}

/**
 * Kept outside the region so that it survives drawing; after a page load the list is open again.
 */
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

/**
 * Called only once `state.ready` is true, so an empty list really means no agents to list. The
 * business profile is left out by `listed` and does not count. Keys by id let a row's element move
 * along when a finished draft leaves the end of the list.
 */
function rows() {
  const all = listed(state.agentsMap.values());
  if (all.length === 0) return html`<p class="faint">No agents yet</p>`;
  return repeat(
    all,
    ({ id }) => id,
    ({ id }) => agentRow(id),
  );
}

const agentRow = region((agentId: string) => {
  const agent = state.agentsMap.get(agentId);
  // A row can be asked to draw for an id that is no longer in the map.
  if (!agent) return nothing;
  const name = agentName(agent);
  const { word, look, needsUser } = CONDITIONS[condition(agent)];
  // Shared by drafts and finished agents, which differ in tooltip, click action, dot and flag.
  const row = (title: string, open: () => void, dot: unknown, flag: unknown) => html`<button
    class="agent-row ${agent.isDraft ? 'draft' : ''}"
    data-tip=${title}
    @click=${open}
  >${platformTile(agent.platform, dot)}<span class="cut" data-tip=${name}>${name}</span>${flag}</button>`;
  // Drafts have no status to show, and a click continues their setup instead of opening the card.
  if (agent.isDraft) {
    const badge = html`<span class="badge">Draft</span>`;
    return row('Setup not finished', () => tarvo.openOnboarding(agentId), nothing, badge);
  }
  return row(
    word,
    () => showAgentCard(agentId),
    html`<i class="dot ${look}" role="img" aria-label=${word}></i>`,
    // Hidden from screen readers, since the dot has the same label.
    needsUser ? html`<span class="needs-you" aria-hidden="true">${word}</span>` : nothing,
  );
});

function watch(): void {
  tarvo.showAgentView();
  showActionsPane();
}

const liveRow = region(() => {
  // Queued and held runs do not count, but stopping ones do. With three running, the line names
  // the first and adds "and 2 more running".
  const line = liveLine(state.agentsMap.values(), runningIds());
  if (!line) return nothing;
  return html`<button id="sb-live" @click=${watch}>
    <i class="dot good live"></i><span class="line" data-tip=${line}>${line}</span><span class="watch">Watch${icon('right')}</span>
  </button>`;
});

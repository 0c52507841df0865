// The card of an agent: its name, what it did today, its next run, and its buttons.

import { html, nothing } from 'lit-html';
import { type LiveAgent, platformLabel } from '../../../shared/shared.ts';
import { icon, menuButton, platformBrand, platformTile, region } from '../../kit/kit.ts';
import { agentModeText } from '../agent-groups.ts';
import { accountText, agentName } from '../agent-name.ts';
import { CONDITIONS, condition } from '../agent-state.ts';
import { automationRow } from '../automation/automation.ts';
import { runningIds, state } from '../state.ts';
import { deleteAgent } from './agent-actions.ts';
import { badges, banners, buttons, menuItems } from './card-lists.ts';
import { today } from './today.ts';
import { view } from './view.ts';

/**
 * Draws an agent's card from its id alone, looking the agent up in the shared state at each draw,
 * so an id no longer in the map draws nothing. A draft gets a short card that leads back to setup,
 * any other agent the full one with figures, automation row and banners. Both give the section the
 * id "agent-card-" plus the agent's id, which showAgentCard needs to scroll to it. The helpers
 * below return single pieces of the template and keep no state of their own.
 */
export const agentCard = region((agentId: string) => {
  const agent = state.agentsMap.get(agentId);
  if (!agent) return nothing;
  return agent.isDraft ? draftCard(agent) : fullCard(agent);
});

function fullCard(agent: LiveAgent) {
  const { id, platform } = agent;
  // Both marks are worked out anew at each draw, so a card must be drawn again after a run starts
  // or ends or the highlight moves.
  const marks = `${runningIds().has(id) ? 'is-running' : ''} ${view.highlighted === id ? 'agent-card-highlight' : ''}`;
  // Empty parts are dropped before joining, so without an account text the line is the platform
  // label alone, with no stray separator.
  const about = [platformLabel(platform), accountText(agent)].filter(Boolean).join(' · ');
  return html`<section role="group" id="agent-card-${id}" class="card agent-card ${marks}" data-agent-id=${id} aria-labelledby="agent-name-${id}" tabindex="-1">
      <header>${tile(agent, statusDot(agent))}<span class="actions">${buttons(agent)}${menu(agent)}</span></header>
      ${name(agent, badges(agent))}
      <p class="meta"><span class="cut" data-tip=${about}>${about}</span><span> · ${agentModeText(agent)}</span></p>
      ${today(agent)}
      ${automationRow(agent)}
    </section>
    <div class="banners">${banners(agent)}</div>`;
}

function draftCard(agent: LiveAgent) {
  const { id, platform } = agent;
  return html`<section role="group" id="agent-card-${id}" class="card agent-card draft" data-agent-id=${id} aria-labelledby="agent-name-${id}" tabindex="-1">
    <header>${tile(agent)}</header>
    ${name(agent, html`<span class="badge" data-tip="Setup not finished">Draft</span>`)}
    <p class="meta">${platformLabel(platform)} · setup incomplete</p>
    <p class="hint">You haven't finished setting this agent up. Pick up where you left off.</p>
    <footer>
      <button class="button" @click=${() => deleteAgent(agent)}>Delete</button>
      <button class="button" @click=${() => tarvo.openOnboarding(id)}>Finish setup</button>
    </footer>
  </section>`;
}

/**
 * Hands over a function instead of a finished list, which leaves it to menuButton when the items
 * are built.
 */
function menu(agent: LiveAgent) {
  return html`<span id="overflow-menu-${agent.id}">${menuButton(`agent-${agent.id}`, {
    content: icon('more'),
    label: 'More actions',
    items: () => menuItems(agent),
  })}</span>`;
}

/** Shown for an agent that does research before it writes. */
export function researchBadge({ platform, webResearchEnabled }: LiveAgent) {
  // Both conditions must hold: an agent on another platform gets no badge even with web research
  // switched on. lit-html renders undefined as empty.
  return webResearchEnabled && ['twitter-post', 'threads-post', 'linkedin-post'].includes(platform)
    ? html`<span class="badge" data-tip="Web research enabled">Research</span>`
    : undefined;
}

function tile({ platform }: LiveAgent, dot: unknown = nothing) {
  return html`<span data-tip=${platformBrand(platform).name}>${platformTile(platform, dot)}</span>`;
}

/**
 * The heading's id is what aria-labelledby of both cards points to. The bdi element keeps a
 * right-to-left name from reordering the badge beside it.
 */
function name({ id, personaName }: LiveAgent, badge: unknown) {
  const text = agentName({ personaName });
  return html`<h3 id="agent-name-${id}"><bdi data-tip=${text}>${text}</bdi>${badge}</h3>`;
}

/**
 * The look only sets a class, so the word is repeated as label and tooltip for those who cannot
 * tell the dots apart.
 */
function statusDot(agent: LiveAgent) {
  const { word, look } = CONDITIONS[condition(agent)];
  return html`<i id="status-dot-${agent.id}" class="dot ${look}" role="img" aria-label=${word} data-tip=${word}></i>`;
}

// What drafts add to the agents' cards.

import { html } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';
import { icon } from '../../kit/kit.ts';
import { showActionsPane } from '../actions/actions.ts';
import { isHumanInLoop } from '../agent-groups.ts';
import { generateItem } from './generating.ts';
import { draftsOf, writesPublicTexts } from './known-drafts.ts';

/**
 * Returns undefined when the agent has no drafts, so the card gets neither the icon nor a badge
 * with a zero. The number is read while drawing; it stays right because setDrafts calls
 * agentChanged whenever drafts are added or removed.
 */
export function draftsButton({ id }: LiveAgent) {
  const { length } = draftsOf(id);
  if (length === 0) return undefined;
  return html`<button
    id="review-actions-${id}"
    class="icon-button"
    aria-label="Review approvals"
    data-tip="Review approvals"
    @click=${() => showActionsPane(id)}
  >${icon('inbox')}<span id="backlog-badge-${id}" class="badge number">${length}</span></button>`;
}

export function generateButton(agent: LiveAgent) {
  // An agent that now publishes automatically can still have the review button for drafts left
  // over, but it gets no button for generating new ones.
  if (!isHumanInLoop(agent) || !writesPublicTexts(agent)) return undefined;
  const { label, run } = generateItem(agent);
  return html`<button class="button" @click=${run}>${label}</button>`;
}

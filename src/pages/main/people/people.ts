// The people whose Instagram posts an agent comments on. The user can see why each of them was chosen, add
// people, and remove others.

import { html } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';
import { showActionsPane } from '../actions/actions.ts';
import { browserTabActive } from '../browser-view.ts';
import { onFilter, type QueueSource } from '../queue/queue.ts';
import { state } from '../state.ts';
import { isWatching, look, people, peopleOf, readPeople, watchingAgents } from './known-people.ts';
import { peopleView, viewSwitch } from './list.ts';
import './people.css';

export const peopleSource: QueueSource = {
  agents: watchingAgents,
  count: () => 0,
  items: () => [],
  load: readPeople,
  bar: (agentId) => (isWatching(state.agentsMap.get(agentId)) ? viewSwitch(agentId) : undefined),
  instead: (agentId) =>
    people.isShown && isWatching(state.agentsMap.get(agentId)) ? peopleView(agentId) : undefined,
};

export function startPeople(): void {
  tarvo.onInit(readPeople);
  tarvo.onInstagramWatchlistUpdated(readPeople);
  onFilter((agentId) => {
    // A user who comes from another tab wants to see the waiting drafts instead.
    const isKept = people.isShown && browserTabActive() && isWatching(state.agentsMap.get(agentId));
    look({ isShown: isKept });
  });
}

export function peopleButton(agent: LiveAgent) {
  if (!isWatching(agent)) return undefined;
  const { length } = peopleOf(agent.id);
  const show = async () => {
    const opened = showActionsPane(agent.id);
    look({ isShown: true });
    await opened;
  };
  const text = `${length} curated ${length === 1 ? 'person' : 'people'}`;
  return html`<button class="button curated" data-tip=${text} @click=${show}><span class="cut">${text}</span></button>`;
}

// Stands under the card of an agent that cannot work because nobody is logged in on its site.

import { html } from 'lit-html';
import { answerTo, type LiveAgent, platformChannel } from '../../../shared/shared.ts';
import { logIn, platformBrand, showSimpleToast } from '../../kit/kit.ts';
import { condition } from '../agent-state.ts';
import { readAgents, state } from '../state.ts';
import { activateTab } from '../tabs.ts';

export function loginBanner(agent: LiveAgent) {
  if (condition(agent) !== 'logged-out') return undefined;
  const site = platformBrand(agent.platform).name;
  return html`<div class="banner bad">
    <p>You are logged out of ${site}.</p>
    <button class="button small" @click=${() => mend(agent)}>Log in to ${site}</button>
  </div>`;
}

async function mend({ id, platform }: LiveAgent): Promise<void> {
  // The agent waits for the user on the login page itself.
  if (state.runs.get(id) === 'running') return activateTab('browser');
  const answer = await answerTo(logIn(platform));
  if (!answer.ok) return showSimpleToast(answer.error || 'Could not open the login page.');
  for (const other of state.agentsMap.values()) {
    if (platformChannel(other.platform) === platformChannel(platform)) state.agentStatuses.delete(other.id);
  }
  await readAgents();
}

// The button for a user who is logged out of a site, wherever the page says so.

import { html } from 'lit-html';
import { answerTo, platformChannel } from '../../shared/shared.ts';
import { logIn, platformBrand, showSimpleToast } from '../kit/kit.ts';
import { readAgents, state } from './state.ts';

/** The button is never busy: a user who has left the login page without logging in can open it again. */
export function loginButton(platform: string, run: () => Promise<unknown>) {
  return html`<button class="button small" @click=${run}>Log in to ${platformBrand(platform).name}</button>`;
}

let asked = 0;

/** Whether the user has logged in, which counts for all agents on the site. If not, they are told why. */
export async function logInAgain(platform: string): Promise<boolean> {
  const own = ++asked;
  const answer = await answerTo(logIn(platform));
  if (!answer.ok) {
    // If another login page has replaced this one, say nothing.
    if (own === asked) showSimpleToast(answer.error || 'Could not open the login page.');
    return false;
  }
  for (const agent of state.agentsMap.values()) {
    if (platformChannel(agent.platform) === platformChannel(platform)) state.agentStatuses.delete(agent.id);
  }
  await readAgents();
  return true;
}

// The login button for a site from which the user is logged out. Used in several places.

import { html } from 'lit-html';
import { answerTo, platformChannel } from '../../shared/shared.ts';
import { logIn, platformBrand, showSimpleToast } from '../kit/kit.ts';
import { readAgents, state } from './state.ts';

/**
 * Never disabled while a login is open: if the user has left the login page without logging in, they can open
 * it again.
 */
export function loginButton(platform: string, run: () => Promise<unknown>) {
  return html`<button class="button small" @click=${run}>Log in to ${platformBrand(platform).name}</button>`;
}

let asked = 0;

/** Whether the user has logged in, which counts for all agents on the site. If not, shows the reason. */
export async function logInAgain(platform: string): Promise<boolean> {
  const own = ++asked;
  const answer = await answerTo(logIn(platform));
  if (!answer.ok) {
    // If this login was replaced by another one, no message is needed.
    if (own === asked) showSimpleToast(answer.error || 'Could not open the login page.');
    return false;
  }
  for (const agent of state.agentsMap.values()) {
    if (platformChannel(agent.platform) === platformChannel(platform)) state.agentStatuses.delete(agent.id);
  }
  await readAgents();
  return true;
}

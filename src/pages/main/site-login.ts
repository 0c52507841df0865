// The way back for whoever is logged out of a site, wherever the page says so.

import { html } from 'lit-html';
import { answerTo, platformChannel } from '../../shared/shared.ts';
import { logIn, platformBrand, showSimpleToast } from '../kit/kit.ts';
import { readAgents, state } from './state.ts';

/** Never busy: whoever has left the login page without logging in gets back to it. */
export function loginButton(platform: string, run: () => Promise<unknown>) {
  return html`<button class="button small" @click=${run}>Log in to ${platformBrand(platform).name}</button>`;
}

let asked = 0;

/** Whether somebody logged in, which holds for all agents on the site. Why not is told to the user. */
export async function logInAgain(platform: string): Promise<boolean> {
  const own = ++asked;
  const answer = await answerTo(logIn(platform));
  if (!answer.ok) {
    // Another login page has taken the place of this one.
    if (own === asked) showSimpleToast(answer.error || 'Could not open the login page.');
    return false;
  }
  for (const agent of state.agentsMap.values()) {
    if (platformChannel(agent.platform) === platformChannel(platform)) state.agentStatuses.delete(agent.id);
  }
  await readAgents();
  return true;
}

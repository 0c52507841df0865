// The banner below an agent's card when it cannot work because the user is logged out of its site.

import { html } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';
import { platformBrand } from '../../kit/kit.ts';
import { condition } from '../agent-state.ts';
import { logInAgain, loginButton } from '../site-login.ts';
import { state } from '../state.ts';
import { activateTab } from '../tabs.ts';

export function loginBanner(agent: LiveAgent) {
  if (condition(agent) !== 'logged-out') return undefined;
  return html`<div class="banner bad">
    <p>You are logged out of ${platformBrand(agent.platform).name}.</p>
    ${loginButton(agent.platform, () => mend(agent))}
  </div>`;
}

async function mend({ id, platform }: LiveAgent): Promise<void> {
  // The agent itself is waiting on the login page.
  if (state.runs.get(id) === 'running') return activateTab('browser');
  await logInAgain(platform);
}

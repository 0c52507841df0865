// The banner below an agent's card that tells why its last run failed, or what became of its text.

import { html } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';
import { isDone, workButton } from '../../kit/kit.ts';
import { CONDITIONS, condition } from '../agent-state.ts';
import { followLink } from '../follow-link.ts';

export function failureBanner(agent: LiveAgent) {
  const { id, idleReason, lookAt, breakReason } = agent;
  const now = condition(agent);
  // A problem that only the user can solve has a banner of its own.
  if (now === 'working' || CONDITIONS[now].needsUser) return undefined;
  if (lookAt && idleReason) {
    return html`<div class="banner waiting">
      <p>${idleReason}</p>
      ${workButton({ label: 'Look there', look: 'small', run: () => followLink(lookAt) })}
    </div>`;
  }
  if (!breakReason) return undefined;
  return html`<div class="banner waiting">
    <p><b>The last run broke off</b> <span class="reason" data-tip=${breakReason}>${breakReason}</span></p>
    ${workButton({ label: 'Try again', look: 'small', run: () => isDone(tarvo.runNow(id), 'Could not run this agent.') })}
  </div>`;
}

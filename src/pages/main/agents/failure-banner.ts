// The banner below an agent's card that tells why its last run failed.

import { html } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';
import { isDone, workButton } from '../../kit/kit.ts';
import { CONDITIONS, condition } from '../agent-state.ts';
import { agentChanged, state } from '../state.ts';

/** Why the last run of each agent failed, until the next run begins. */
const failures = new Map<string, string>();

export function startFailures(): void {
  tarvo.onLog(({ level, msg, agentId }) => {
    if (level !== 'error' || !agentId || state.runs.get(agentId) !== 'running') return;
    failures.set(agentId, msg.replace(/^Agent error: /, ''));
  });
  tarvo.onAgentStatus(({ agentId, running }) => {
    if (running && failures.delete(agentId)) agentChanged(agentId);
  });
}

export function failureBanner(agent: LiveAgent) {
  const failure = failures.get(agent.id);
  const now = condition(agent);
  // A problem that only the user can solve has a banner of its own.
  if (!failure || now === 'working' || CONDITIONS[now].needsUser) return undefined;
  return html`<div class="banner waiting">
    <p><b>The last run broke off</b> <span class="reason" data-tip=${failure}>${failure}</span></p>
    ${workButton({ label: 'Try again', look: 'small', run: () => isDone(tarvo.runNow(agent.id), 'Could not run this agent.') })}
  </div>`;
}

// The banner below an agent's card when its schedule was stopped because it could not read any posts.

import { html } from 'lit-html';
import { answerTo, type LiveAgent } from '../../../shared/shared.ts';
import { showSimpleToast, workButton } from '../../kit/kit.ts';
import { condition } from '../agent-state.ts';
import { readAgent } from '../state.ts';

export function healthBanner(agent: LiveAgent) {
  if (condition(agent) !== 'finds-nothing') return undefined;
  return html`<div class="banner waiting">
    <p><b>Paused — not finding posts</b> ${agent.healthReason || 'Discovery returned nothing several runs in a row.'}</p>
    ${workButton({ label: 'Try again', look: 'small', run: () => retry(agent.id) })}
  </div>`;
}

/**
 * Starts a run now, since the next one may be hours away. The schedule is only switched on again if the run
 * starts.
 */
async function retry(agentId: string): Promise<void> {
  const run = await answerTo(tarvo.runNow(agentId));
  const answer = run.ok ? await answerTo(tarvo.startScheduler(agentId)) : run;
  showSimpleToast(
    answer.ok
      ? 'Resumed. We will pause it again if discovery keeps coming back empty.'
      : answer.error || 'Could not resume this agent.',
  );
  await readAgent(agentId);
}

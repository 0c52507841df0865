// The banner under an agent's card when its schedule was paused because it found nothing to read.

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

/** Runs the agent at once, since its next turn may be hours away. The pause ends only if the run begins. */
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

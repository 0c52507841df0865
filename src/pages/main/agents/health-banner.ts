// Stands under the card of an agent whose schedule was paused because it found nothing to read.

import { html } from 'lit-html';
import { answerTo, type LiveAgent } from '../../../shared/shared.ts';
import { showSimpleToast, workButton } from '../../kit/kit.ts';
import { readAgent } from '../state.ts';

export function healthBanner({ id, healthPausedAt, healthReason, schedulerOn }: LiveAgent) {
  // A pause that the user has ended may still be on record.
  if (!healthPausedAt || schedulerOn) return undefined;
  return html`<div class="banner waiting">
    <p><b>Paused — not finding posts</b> ${healthReason || 'Discovery returned nothing several runs in a row.'}</p>
    ${workButton({ label: 'Try again', look: 'small', run: () => retry(id) })}
  </div>`;
}

async function retry(agentId: string): Promise<void> {
  const patch = { healthPausedAt: null, healthReason: null, zeroYieldStreak: 0 };
  const cleared = await answerTo(tarvo.applyAgentPatch({ agentId, patch }));
  const answer = cleared.ok ? await answerTo(tarvo.startScheduler(agentId)) : cleared;
  showSimpleToast(
    answer.ok
      ? 'Resumed. We will pause it again if discovery keeps coming back empty.'
      : answer.error || 'Could not resume this agent.',
  );
  await readAgent(agentId);
}

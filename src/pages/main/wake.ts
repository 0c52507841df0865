// After a sleep that scheduled runs have missed: run those agents now, or let them go on as planned.

import { html } from 'lit-html';
import type { EventPayload } from '../../shared/shared.ts';
import { openModal, openOverlays, whenUnoccupied } from '../kit/kit.ts';

const ID = 'wake-modal';

export function startWakeModal(): void {
  tarvo.onSystemResume(({ pastDue }) => {
    if (pastDue.length === 0) return;
    const isShown = openOverlays().at(-1)?.id === ID;
    if (isShown) showWakeupModal(pastDue);
    else whenUnoccupied(() => showWakeupModal(pastDue));
  });
}

/** A newer list takes the place of the one that shows. */
function showWakeupModal(pastDue: EventPayload<'system-resume'>['pastDue']): void {
  const agentIds = pastDue.map(({ id }) => id);
  const names = pastDue.map(({ id, personaName }) => personaName || id).join(', ');
  const who = `${pastDue.length} ${pastDue.length > 1 ? 'agents' : 'agent'}`;
  const reset = (runNow: boolean) => () => {
    modal.close();
    tarvo.wakeReset({ agentIds, runNow });
  };
  const modal = openModal({
    id: ID,
    title: 'Welcome back',
    mustChoose: true,
    body: () =>
      html`<p>${who} missed their schedule while your laptop was asleep: ${names}. What would you like to do?</p>`,
    actions: () => html`
      <button class="button quiet" @click=${() => modal.close()}>Dismiss</button>
      <button class="button" @click=${reset(false)}>Skip &amp; reset timers</button>
      <button class="button primary" @click=${reset(true)}>Run now &amp; reset timers</button>`,
  });
}

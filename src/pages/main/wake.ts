// After the computer has slept through scheduled runs, asks whether to run these agents now or to continue as
// planned. They wait for the answer. If an agent runs in the meantime, it is removed from the list.

import { html } from 'lit-html';
import type { EventPayload } from '../../shared/shared.ts';
import { openModal, openOverlays, whenUserIdle } from '../kit/kit.ts';
import { agentName } from './agent-name.ts';

const ID = 'wake-modal';

let missed: EventPayload<'system-resume'>['pastDue'] = [];

const shown = () => openOverlays().find(({ id }) => id === ID);

export function startWakeModal(): void {
  tarvo.onSystemResume(({ pastDue }) => tell(pastDue));
  tarvo.onAgentStatus(({ agentId, running }) => {
    if (running && missed.some(({ id }) => id === agentId)) tell(missed.filter(({ id }) => id !== agentId));
  });
}

/** Shows these agents instead of the earlier list. */
function tell(agents: typeof missed): void {
  missed = agents;
  if (missed.length === 0) shown()?.close();
  else if (shown()) shown()?.draw();
  else whenUserIdle(() => missed.length > 0 && !shown() && showWakeupModal());
}

function showWakeupModal(): void {
  const answer = (runNow?: boolean) => () => {
    const agentIds = missed.map(({ id }) => id);
    missed = [];
    modal.close();
    tarvo.wakeReset({ agentIds, runNow });
  };
  const modal = openModal({
    id: ID,
    title: 'Welcome back',
    mustChoose: true,
    body: () => html`<p>${question()}</p>`,
    actions: () => html`
      <button class="button quiet" @click=${answer()}>Dismiss</button>
      <button class="button" @click=${answer(false)}>Skip &amp; reset timers</button>
      <button class="button primary" @click=${answer(true)}>Run now &amp; reset timers</button>`,
  });
}

function question(): string {
  const names = missed.map(agentName).join(', ');
  const who = `${missed.length} ${missed.length > 1 ? 'agents' : 'agent'}`;
  return `${who} missed their schedule while your laptop was asleep: ${names}. What would you like to do?`;
}

// The notice that an update is ready, with a button to install it.

import { html, nothing } from 'lit-html';
import type { UpdateStatus } from '../../../shared/shared.ts';
import { region, showSimpleToast } from '../../kit/kit.ts';

/**
 * Keeps the latest update status and draws a notice from it: a button when the update is ready,
 * plain text while it waits for agents, otherwise nothing. Both the events and the first request
 * go through `show`, which stores the status before drawing.
 */
let update: UpdateStatus = { state: 'idle' };

export const updatePill = region(() => {
  if (update.state === 'waiting-idle') {
    return html`<div class="update-pill"><b>Update queued</b><span>Installs when agents finish</span></div>`;
  }
  if (update.state !== 'ready') return nothing;
  const version = update.version ? ` · v${update.version}` : '';
  return html`<button class="update-pill ready" @click=${install}>
    <b>New version available</b><span>Click to update${version}</span>
  </button>`;
});

export function startUpdatePill(): void {
  const show = (status: UpdateStatus | null) => {
    update = status ?? { state: 'idle' };
    updatePill.draw();
  };
  tarvo.onUpdateStatus(show);
  // Asks once for a status reported before the page subscribed. An empty answer changes nothing,
  // whereas a null event resets to idle.
  tarvo.getUpdateStatus().then((status) => status && show(status));
}

async function install(): Promise<void> {
  const answer = await tarvo.installUpdateNow();
  if (answer.ok && answer.deferred) {
    showSimpleToast(
      'Agents are mid-run — the update will install automatically as soon as they finish.',
      6000,
    );
  }
}

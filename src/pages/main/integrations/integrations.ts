// The modal to connect other services: an address finder, Clay tables, and the user's own database. Keys and
// passwords are never sent back to a page, which only knows whether they exist.

import { html } from 'lit-html';
import { answerTo } from '../../../shared/shared.ts';
import { failedState, loadingState, type Overlay, openModal } from '../../kit/kit.ts';
import { claySection } from './clay.ts';
import { databaseSection } from './database.ts';
import { finderSection } from './finder.ts';
import { researchSection } from './research.ts';
import type { Place } from './section.ts';
import './integrations.css';

/** Only set while the modal is open. */
let database: ReturnType<typeof databaseSection> | undefined;

export function startIntegrations(): void {
  tarvo.onSupabaseSyncStatus((progress) => database?.heard(progress));
}

export function openIntegrations(): void {
  let known: 'not yet' | 'failed' | 'yes' = 'not yet';
  const place: Place = {
    draw: () => modal.draw(),
    async refill(section) {
      const stored = await answerTo(tarvo.getIntegrations());
      if (stored.ok) section.fill(stored);
    },
  };
  const ownDatabase = databaseSection(place);
  const sections = [finderSection(place), claySection(place), researchSection(place), ownDatabase];

  async function read(): Promise<void> {
    known = 'not yet';
    modal.draw();
    const stored = await answerTo(tarvo.getIntegrations());
    known = stored.ok ? 'yes' : 'failed';
    if (stored.ok) for (const section of sections) section.fill(stored);
    modal.draw();
  }

  const body = () => {
    if (known === 'not yet') return loadingState();
    if (known === 'failed') return failedState('What is connected could not be read.', read);
    return html`<div class="integrations">${sections.map((section) => section.template())}</div>`;
  };
  const modal: Overlay = openModal({
    id: 'integrations-modal',
    title: 'Integrations',
    guarded: () => sections.some(({ isChanged }) => isChanged?.()),
    body,
    actions: () => html`<button class="button" @click=${() => modal.askToClose()}>Done</button>`,
    onClose() {
      database = undefined;
    },
  });
  database = ownDatabase;
  read();
}

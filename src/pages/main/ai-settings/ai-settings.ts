// The default language model for new agents and for e-mail outreach. It is only saved after a successful test
// with exactly the settings on the page. If the user has not tested them, saving does.

import { html, nothing } from 'lit-html';
import type { AiProvider, IpcResult } from '../../../shared/shared.ts';
import {
  confirmDialog,
  isDone,
  isVerified,
  newDraft,
  nextNeed,
  numberText,
  openModal,
  PROVIDERS,
  providerCard,
  storedLabel,
  testConnection,
  toStored,
  workButton,
} from '../../kit/kit.ts';
import './ai-settings.css';

const listeners: (() => void)[] = [];

/** Called after the default was saved or deleted. */
export function onDefaultAiChange(listener: () => void): void {
  listeners.push(listener);
}

export function startAiSettings(): void {
  addEventListener('open-ai-settings', openAiSettings);
}

/** Can be opened on top of other modals. */
export async function openAiSettings(): Promise<void> {
  const stored = await tarvo.getDefaultAi().catch(() => null);
  const cards = PROVIDERS.map((provider) => ({ provider, draft: newDraft(provider, stored) }));
  let chosen = stored?.aiProvider as AiProvider | undefined;
  let visionEnabled = stored?.visionEnabled !== false;
  let dailyCap = 0;

  const draw = () => modal.draw();
  const chosenCard = () => cards.find(({ provider }) => provider.key === chosen);
  const lacks = () => {
    const card = chosenCard();
    return card ? nextNeed(card.provider, card.draft.settings) : 'Choose a provider first';
  };

  async function finish(request: Promise<IpcResult>): Promise<void> {
    await isDone(request, 'The default could not be changed.');
    modal.close();
    for (const listener of listeners) listener();
  }
  const save = async () => {
    const card = chosenCard();
    if (!card) return;
    const { provider, draft } = card;
    if (!isVerified(draft)) {
      await testConnection(provider, draft);
      draw();
      document.getElementById(`test-result-${provider.key}`)?.scrollIntoView({ block: 'nearest' });
      if (!isVerified(draft)) return;
    }
    await finish(tarvo.setDefaultAi({ ...toStored(provider.key, draft.settings), visionEnabled }));
  };

  const clear = async () => {
    const question = stored?.apiKey
      ? 'Clear the default? Its key is deleted, and most providers show a key only once.'
      : 'Clear the default?';
    if (await confirmDialog(question, { yes: 'Clear', danger: true })) await finish(tarvo.clearDefaultAi());
  };

  const hosted = () => html`<span class="hint">
    We handle the AI — no key needed. We pick the best model for you.<br />
    ${dailyCap > 0 ? `Free during beta — up to ${numberText(dailyCap)} tokens/day.` : 'Free during beta with a daily token limit.'}
    Switch models if you need more.
  </span>`;

  const modal = openModal({
    id: 'ai-settings-modal',
    title: 'Default AI Settings',
    guarded: true,
    body: () => html`<div class="ai-settings">
      <p class="dim">Outreach campaigns use this default. Existing social agents keep their own AI settings.</p>
      ${stored?.aiProvider ? html`<p>Current default: ${storedLabel(stored)}</p>` : nothing}
      <div role="radiogroup" aria-label="AI provider">
        ${cards.map((card) => {
          const { key } = card.provider;
          const choose = () => {
            chosen = key;
            draw();
          };
          const about = key === 'tarvo-ai' ? hosted() : nothing;
          return providerCard({ ...card, isChosen: key === chosen, choose, draw, about });
        })}
      </div>
      <label class="check">
        <input
          type="checkbox"
          .checked=${visionEnabled}
          @change=${({ target }: Event) => (visionEnabled = (target as HTMLInputElement).checked)}
        />
        Let reply agents see posts (vision) by default — screenshots each post so the model can react to images. Vision-capable models only.
      </label>
    </div>`,
    actions: () => html`
      <span class="aside">${stored?.aiProvider ? workButton({ label: 'Clear Default', look: 'quiet', run: clear }) : nothing}</span>
      <button class="button" @click=${() => modal.close()}>Cancel</button>
      ${workButton({ label: 'Save as Default', look: 'primary', waiting: 'Testing and saving…', disabled: lacks() !== '', tip: lacks() || undefined, run: save })}`,
  });

  const status = await tarvo.getTarvoAiStatus().catch(() => undefined);
  if (status?.ok) {
    dailyCap = status.dailyCap;
    draw();
  }
}

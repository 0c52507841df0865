// The choice of a language model: the default for new agents and for e-mail outreach, or another one for agents
// whose model no longer works. It is only saved after a successful test with exactly the settings on the page.
// If the user has not tested them, saving does.

import { html, nothing } from 'lit-html';
import {
  type AiProvider,
  answerTo,
  type DefaultAiSettings,
  type IpcResult,
  type LiveAgent,
  several,
} from '../../../shared/shared.ts';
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
  showSimpleToast,
  storedLabel,
  testConnection,
  toStored,
  workButton,
} from '../../kit/kit.ts';
import { readAgents } from '../state.ts';
import './ai-settings.css';

/**
 * Runs one modal for two purposes: setting the default model and replacing the model of existing
 * agents. Each caller describes its case as a Choice with texts and callbacks, and openChoice does
 * the rest: it keeps a draft per provider, tests the chosen one if needed and hands the settings
 * to the caller's save. Nothing is stored before that callback runs. Listeners registered here are
 * called after the default was changed, and they stay registered, as there is no way to remove
 * them.
 */
const listeners: (() => void)[] = [];

/** Called after the default was saved or deleted. */
export function onDefaultAiChange(listener: () => void): void {
  listeners.push(listener);
}

export function startAiSettings(): void {
  // Other code can open the settings by dispatching this event on the window, without importing
  // this module.
  addEventListener('open-ai-settings', openAiSettings);
}

/** Can be opened on top of other modals. */
export async function openAiSettings(): Promise<void> {
  // A failed read counts as having no default, so the modal still opens, with no provider chosen.
  const stored = await tarvo.getDefaultAi().catch(() => null);
  // Shared by saving and clearing. The request is awaited first, so that a listener which reads
  // the default again does not run ahead of it.
  const changed = async (request: Promise<IpcResult>) => {
    await isDone(request, 'The default could not be changed.');
    for (const listener of listeners) listener();
  };
  const clear = async () => {
    const question = stored?.apiKey
      ? 'Clear the default? Its key is deleted, and most providers show a key only once.'
      : 'Clear the default?';
    // False tells openChoice to leave the modal open, with the user's entries still in it.
    if (!(await confirmDialog(question, { yes: 'Clear', danger: true }))) return false;
    await changed(tarvo.clearDefaultAi());
    return true;
  };
  await openChoice(stored, {
    title: 'Default AI Settings',
    about: html`<p class="dim">Outreach campaigns use this default. Existing social agents keep their own AI settings.</p>
      ${stored?.aiProvider ? html`<p>Current default: ${storedLabel(stored)}</p>` : nothing}`,
    saveLabel: 'Save as Default',
    hasVision: true,
    save: (ai) => changed(tarvo.setDefaultAi(ai)),
    clear: stored?.aiProvider ? clear : undefined,
  });
}

/** Lets the user change the model or the key of an agent, and of all others that use the same one. */
export async function replaceModel({ id: agentId, ...agent }: LiveAgent): Promise<void> {
  // The id is split off for the request, and the other fields of the agent serve as the stored
  // settings that fill the drafts.
  await openChoice(agent, {
    title: 'Change model or key',
    about: html`<p class="dim">All agents that use ${storedLabel(agent)} with the same key get the new model.</p>`,
    saveLabel: 'Save',
    async save(ai) {
      const answer = await answerTo(tarvo.replaceAi({ agentId, ai }));
      if (!answer.ok) return showSimpleToast(answer.error || 'The model could not be changed.');
      // The answer lists the agents that were changed, which sets the wording: one id gives
      // "uses", three give "use".
      const { agentIds } = answer;
      showSimpleToast(
        `${several(agentIds.length, 'agent')} now ${agentIds.length === 1 ? 'uses' : 'use'} ${storedLabel(ai)}.`,
      );
      // The cards still hold the old model until the agents are read again.
      await readAgents();
    },
  });
}

/**
 * What differs between the two uses of the modal. Without clear there is no "Clear Default"
 * button, and without hasVision the checkbox is hidden and its value is not passed to save.
 */
interface Choice {
  title: string;
  about: unknown;
  saveLabel: string;
  /** Whether the choice includes what the agents may see. */
  hasVision?: true;
  /** Gets settings that have passed the test. */
  save(ai: DefaultAiSettings): Promise<void>;
  /** False when the user has changed their mind. */
  clear?(): Promise<boolean>;
}

async function openChoice(stored: DefaultAiSettings | null, choice: Choice): Promise<void> {
  // Each provider has its own draft, made once per opening, so switching between the cards does
  // not lose what was typed.
  const cards = PROVIDERS.map((provider) => ({ provider, draft: newDraft(provider, stored) }));
  let chosen = stored?.aiProvider as AiProvider | undefined;
  // Only a stored false switches it off. With no stored settings, or with the field missing, the
  // box starts ticked.
  let visionEnabled = stored?.visionEnabled !== false;
  let dailyCap = 0;

  // The modal is declared further down. That works because this function is only called once
  // openModal has returned.
  const draw = () => modal.draw();
  const chosenCard = () => cards.find(({ provider }) => provider.key === chosen);
  // Returns an empty string when nothing is missing. The save button is disabled for any other
  // text and shows it as its tooltip.
  const lacks = () => {
    const card = chosenCard();
    return card ? nextNeed(card.provider, card.draft.settings) : 'Choose a provider first';
  };

  const save = async () => {
    const card = chosenCard();
    if (!card) return;
    const { provider, draft } = card;
    // Settings that already passed are not tested a second time. Otherwise the test leaves its
    // outcome in the draft, and the drawing must come before the scrolling so that the result is
    // on the page.
    if (!isVerified(draft)) {
      await testConnection(provider, draft);
      draw();
      document.getElementById(`test-result-${provider.key}`)?.scrollIntoView({ block: 'nearest' });
      // After a failed test the modal stays open, so the user can correct the settings.
      if (!isVerified(draft)) return;
    }
    // Spreading undefined adds no key, so replaceModel sends no visionEnabled at all instead of a
    // misleading value.
    await choice.save({
      ...toStored(provider.key, draft.settings),
      ...(choice.hasVision && { visionEnabled }),
    });
    modal.close();
  };
  const clear = async () => {
    if (await choice.clear?.()) modal.close();
  };

  const hosted = () => html`<span class="hint">
    We handle the AI — no key needed. We pick the best model for you.<br />
    ${dailyCap > 0 ? `Free during beta — up to ${numberText(dailyCap)} tokens/day.` : 'Free during beta with a daily token limit.'}
    Switch models if you need more.
  </span>`;

  const modal = openModal({
    id: 'ai-settings-modal',
    title: choice.title,
    guarded: true,
    body: () => html`<div class="ai-settings">
      ${choice.about}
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
      <label class="check" ?hidden=${!choice.hasVision}>
        <input
          type="checkbox"
          .checked=${visionEnabled}
          @change=${({ target }: Event) => (visionEnabled = (target as HTMLInputElement).checked)}
        />
        Let reply agents see posts (vision) by default — screenshots each post so the model can react to images. Vision-capable models only.
      </label>
    </div>`,
    actions: () => html`
      <span class="aside">${choice.clear ? workButton({ label: 'Clear Default', look: 'quiet', run: clear }) : nothing}</span>
      <button class="button" @click=${() => modal.close()}>Cancel</button>
      ${workButton({ label: choice.saveLabel, look: 'primary', waiting: 'Testing and saving…', disabled: lacks() !== '', tip: lacks() || undefined, run: save })}`,
  });

  // Asked only after the modal is open, so a slow answer does not delay it. If the request fails,
  // dailyCap stays 0 and the hint speaks of a limit without a number.
  const status = await tarvo.getTarvoAiStatus().catch(() => undefined);
  if (status?.ok) {
    dailyCap = status.dailyCap;
    draw();
  }
}

// Chooses the language model that writes for the agent. The keys and models of each provider are kept
// separately. The agent only gets a model that was tested successfully.

import { html, nothing } from 'lit-html';
import { type AiProvider, type DefaultAiSettings, providerOf } from '../../../shared/shared.ts';
import {
  alertDialog,
  type Draft,
  isDone,
  isVerified,
  newDraft,
  numberText,
  openOutside,
  PROVIDERS,
  providerCard,
  signed,
  storedLabel,
  toStored,
} from '../../kit/kit.ts';
import { change, editor } from '../editor.ts';
import type { Step } from '../steps.ts';
import { imageSection } from './images.ts';
import { detectLocalModels, localBanner, localModelCards, localModels, OLLAMA_HELP } from './local-models.ts';
import { PROVIDER_TEXTS } from './provider-texts.ts';
import { visionRow } from './vision.ts';

let chosen: AiProvider | undefined;
let drafts = new Map<AiProvider, Draft>();
let preset: DefaultAiSettings | null = null;
/** The user has selected a card, so the default is no longer filled in but only offered. */
let isChosen = false;
let isDefaultApplied = false;
let savesDefault = false;
let dailyCap = 0;
let redraw = () => {};

const OLLAMA_MODEL = 'qwen3:14b';

/** Shows the agent's current model, which already works. A new agent has none. */
export function loadModel(): void {
  const { agent } = editor;
  chosen = agent.onboardingComplete ? providerOf(agent.aiProvider) : agent.aiProvider || undefined;
  isChosen = chosen !== undefined;
  fill({ ...agent, aiProvider: chosen });
  // For a local agent without a named model, this is the one that it uses.
  if (chosen === 'ollama' && !agent.ollamaModel) pickLocal(OLLAMA_MODEL);
  const draft = drafts.get(chosen as AiProvider);
  if (draft && (agent.apiKey || chosen === 'ollama' || chosen === 'tarvo-ai')) draft.passed = draft.settings;
}

/** Loaded early, for agents whose user does not choose a model. */
export async function readPreset(): Promise<void> {
  preset = await tarvo.getDefaultAi().catch(() => null);
}

/** The model for these agents: the user's default for new agents, or else the one that needs no key. */
export const newAgentsModel = (): DefaultAiSettings =>
  preset?.aiProvider ? preset : { aiProvider: 'tarvo-ai', apiKey: '' };

function fill(stored: DefaultAiSettings | null): void {
  drafts = new Map(PROVIDERS.map((provider) => [provider.key, newDraft(provider, stored)]));
}

export function modelStep(draw: () => void): Step {
  redraw = draw;
  tarvo.getTarvoAiStatus().then(
    (status) => {
      if (status.ok) dailyCap = status.dailyCap;
      draw();
    },
    () => {},
  );
  return {
    label: 'AI Model',
    title: () => 'How do you want to power the AI?',
    subtitle: () =>
      'Your agent uses an LLM to generate posts and replies. Pick the option that works for you.',
    body,
    next: { label: () => 'Save & Continue →', canPress: isReady, press },
    enter() {
      // An agent that was set up in the chat already has its model at this point.
      if (!isChosen && editor.agent.aiProvider) loadModel();
      offerDefault();
      detectLocalModels(drawWithModels);
    },
  };
}

const draftOf = (key: AiProvider) => drafts.get(key) as Draft;
const isReady = () => chosen !== undefined && isVerified(draftOf(chosen));

/** The default for new agents is filled in only once. Later it is just offered. */
async function offerDefault(): Promise<void> {
  preset = await tarvo.getDefaultAi().catch(() => null);
  isDefaultApplied = false;
  if (!isChosen) applyDefault();
  redraw();
}

function applyDefault(): void {
  if (!preset?.aiProvider) return;
  chosen = preset.aiProvider;
  isChosen = true;
  isDefaultApplied = true;
  // The values for other providers are kept, in case the user returns to them.
  for (const provider of PROVIDERS) {
    if (provider.key === chosen) drafts.set(chosen, newDraft(provider, preset));
  }
  if (preset.visionEnabled !== undefined && editor.agent.visionEnabled === undefined) {
    change({ visionEnabled: preset.visionEnabled });
  }
  drawWithModels();
}

function startAfresh(): void {
  preset = null;
  isDefaultApplied = false;
  fill(null);
  redraw();
}

function choose(key: AiProvider): void {
  chosen = key;
  isChosen = true;
  if (key === 'ollama') detectLocalModels(drawWithModels);
  redraw();
  document.querySelector('.provider:has(> label > :checked)')?.scrollIntoView({ block: 'nearest' });
}

/** A local model that is not installed is replaced by one that is. */
function drawWithModels(): void {
  const names = localModels() ?? [];
  const draft = draftOf('ollama');
  const { id } = draft.settings.model;
  if (names.length > 0 && !names.includes(id)) {
    const name = !id && names.includes(OLLAMA_MODEL) ? OLLAMA_MODEL : names[0];
    draft.settings = { ...draft.settings, model: { id: name, name } };
  }
  redraw();
}

function pickLocal(name: string): void {
  const draft = draftOf('ollama');
  if (name === draft.settings.model.id) return;
  draft.settings = { ...draft.settings, model: { id: name, name } };
  draft.result = undefined;
  redraw();
}

/** Stores a provider's settings in the agent, and removes the key and endpoint of the former provider. */
function commit(key: AiProvider): void {
  const { agent } = editor;
  const settings = Object.entries({ apiKey: '', ...toStored(key, draftOf(key).settings) });
  const changed = settings.filter(([name, value]) => (agent[name] ?? '') !== value);
  if (changed.length > 0) change(Object.fromEntries(changed));
}

const passed = (key: AiProvider) => () => {
  if (key !== 'tarvo-ai') {
    tarvo.trackEvent({ event: 'onboarding_ai_key_verified', properties: { ai_provider: key } });
  }
  if (key === chosen) commit(key);
};

async function press(): Promise<boolean> {
  if (!chosen || !isReady()) return false;
  const { apiKey, baseUrl } = draftOf(chosen).settings;
  const { keyStart, endpoint, title } = PROVIDERS.find(({ key }) => key === chosen) ?? {};
  if (keyStart && !apiKey && !(endpoint && baseUrl)) {
    await alertDialog(`Please paste your ${title} API key.`);
    return false;
  }
  commit(chosen);
  if (savesDefault) {
    await saveDefault(toStored(chosen, draftOf(chosen).settings));
  }
  return true;
}

/** Saves the default model. Does not change whether agents look at pictures. */
async function saveDefault(settings: DefaultAiSettings): Promise<void> {
  const save = async () => {
    const { visionEnabled } = (await tarvo.getDefaultAi()) ?? {};
    return tarvo.setDefaultAi({ ...settings, ...(visionEnabled !== undefined && { visionEnabled }) });
  };
  await isDone(save(), 'The default could not be changed.');
}

function body() {
  const model = chosen ? draftOf(chosen).settings.model.id : '';
  return html`${defaultBanner()} ${
    chosen === 'ollama'
      ? nothing
      : localBanner(draftOf('ollama').settings.model.id, pickLocal, () => choose('ollama'))
  }
    <div class="providers" role="radiogroup" aria-label="AI provider">${PROVIDERS.map(card)}</div>
    ${imageSection(redraw)} ${visionRow(chosen, model)}`;
}

function card(provider: (typeof PROVIDERS)[number]) {
  const { key } = provider;
  const draft = draftOf(key);
  const { title, tag, about, keyLink, aboutEndpoint } = PROVIDER_TEXTS[key];
  return providerCard({
    provider,
    draft,
    title,
    tag,
    draw: redraw,
    isChosen: key === chosen,
    choose: () => choose(key),
    about: html`<span class="hint">${about}${key === 'tarvo-ai' ? html`<br />${allowance()}` : nothing}</span>`,
    aboutKey: keyLink && keyNote(keyLink),
    aboutEndpoint,
    localModels: localModelCards({
      id: 'ollama-model',
      title: 'Select a model',
      waiting: 'Detecting local models...',
      chosen: draft.settings.model.id,
      help: OLLAMA_HELP,
      choose: pickLocal,
    }),
    after: key === chosen && isVerified(draft) ? saveAsDefault() : nothing,
    // If this test fails, the provider may just be busy, since there is no key that could be wrong.
    keepsPass: key === 'tarvo-ai',
    passed: passed(key),
  });
}

const allowance = () =>
  html`<span id="tarvo-ai-sublimit">${
    dailyCap > 0
      ? `Free during beta — up to ${numberText(dailyCap)} tokens/day. Switch models if you need more.`
      : 'Free during beta with a daily token limit. Switch models if you need more.'
  }</span>`;

const keyNote = ({ text, url }: { text: string; url: string }) => html`<p class="hint">
  ${signed('🔒 Your key is stored locally on this device and never shared with Tarvo AI.')}
  <button type="button" class="link" @click=${() => openOutside(url)}>${text}</button>
</p>`;

const saveAsDefault = () => html`<div id="save-default-row">
  <label class="check">
    <input type="checkbox" id="save-as-default" .checked=${savesDefault} @change=${({ target }: Event) => {
      savesDefault = (target as HTMLInputElement).checked;
    }} />
    <span>Want to make this the default for all agents?</span>
  </label>
  <p class="hint">Affects only new agents you create. Won't change existing agents.</p>
</div>`;

function defaultBanner() {
  if (!preset?.aiProvider) return nothing;
  const label = storedLabel(preset);
  return html`<p class="banner accent" id="default-ai-banner">
    <span id="default-ai-banner-label">✦ ${
      isDefaultApplied ? `Using your default AI: ${label} — test to continue` : `Default available: ${label}`
    }</span>
    <button type="button" class="link" id="default-ai-banner-action" @click=${isDefaultApplied ? startAfresh : applyDefault}>
      ${isDefaultApplied ? 'Change' : 'Use default instead'}
    </button>
  </p>`;
}

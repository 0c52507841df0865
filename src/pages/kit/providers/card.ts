// The card of a provider. When it is selected, it opens and shows its settings and the result of its test.

import { html, nothing } from 'lit-html';
import { icon } from '../icon.ts';
import { keyField } from '../key-field.ts';
import { workButton } from '../work-button.ts';
import { type Draft, fetchModels, isVerified, testConnection } from './draft.ts';
import { type Editing, endpointFields, offeredModels, openCodexHint, typedModel } from './fields.ts';
import { modelList } from './model-list.ts';
import { hasCredentials, nextNeed, type Provider } from './providers.ts';

export interface Card {
  provider: Provider;
  draft: Draft;
  isChosen: boolean;
  choose(): void;
  /** Call this after the draft has changed. */
  draw(): void;
  /** Text below the title. Shown even if another provider is selected. */
  about: unknown;
  title?: string;
  tag?: string;
  /** Information about the key, and where to get one. */
  aboutKey?: unknown;
  /** Why somebody would use another endpoint. */
  aboutEndpoint?: string;
  /** Shown instead of the field for the name of a local model. */
  localModels?: unknown;
  /** Shown below the result of the test. */
  after?: unknown;
  /** Whether the provider stays verified when a later test fails. */
  keepsPass?: boolean;
  /** Called when the test has succeeded and the settings were not changed meanwhile. */
  passed?(): void;
}

export function providerCard(card: Card) {
  const { provider, isChosen, choose, about } = card;
  const { key } = provider;
  const { title = provider.title, tag = provider.tag } = card;
  return html`<div class="provider">
    <label>
      <input class="radio" type="radio" name="ai-provider" value=${key} .checked=${isChosen} @change=${choose} />
      <b>${title}</b><span class="badge ${key === 'tarvo-ai' ? 'accent' : ''}">${tag}</span>
      ${about}
    </label>
    <div class="provider-fields" ?hidden=${!isChosen}>${fields(card)}</div>
  </div>`;
}

function fields(card: Card) {
  const { provider, draft, draw, aboutKey, aboutEndpoint, localModels, after, keepsPass, passed } = card;
  const { key, endpoint, models } = provider;
  const isCatalogue = typeof models === 'object' && !Array.isArray(models);
  const editing: Editing = {
    change(part) {
      draft.settings = { ...draft.settings, ...part };
      draw();
    },
    draw,
  };
  const fetch = async () => {
    await fetchModels(provider, draft);
    draw();
  };
  const test = async () => {
    const tested = testConnection(provider, draft, keepsPass);
    draw(); // without the last result
    await tested;
    if (isVerified(draft)) passed?.();
    draw();
    document.getElementById(`test-result-${key}`)?.scrollIntoView({ block: 'nearest' });
  };

  const need = nextNeed(provider, draft.settings);

  return html`
    ${keyOf(provider, draft, editing)} ${aboutKey ?? nothing} ${endpoint ? endpointFields(endpoint, draft, editing, aboutEndpoint) : nothing}
    ${key === 'openai' ? openCodexHint() : nothing}
    ${
      isCatalogue
        ? workButton({
            label: draft.fetched ?? 'Fetch models',
            waiting: 'Fetching...',
            look: 'small',
            disabled: !hasCredentials(draft.settings),
            run: fetch,
          })
        : nothing
    }
    ${isCatalogue && draft.isListOpen ? modelList(provider, models, draft, editing) : nothing}
    ${Array.isArray(models) ? offeredModels(models, draft, editing) : nothing}
    ${models === 'typed' ? (localModels ?? typedModel(draft, editing)) : nothing}
    ${workButton({
      label: key === 'tarvo-ai' && !draft.isTested ? 'Verify connection' : 'Test connection',
      waiting: 'Testing...',
      look: 'small',
      disabled: need !== '',
      tip: need || undefined,
      run: test,
    })}
    <div id="test-result-${key}" role="status">${result(draft)}</div>
    ${after ?? nothing}`;
}

function keyOf({ title, keyStart }: Provider, draft: Draft, { change }: Editing) {
  if (!keyStart) return nothing;
  return keyField({
    label: `${title} API key`,
    placeholder: keyStart,
    key: draft.settings.apiKey,
    isStored: draft.hasStoredKey,
    change(apiKey) {
      draft.hasStoredKey = false;
      change({ apiKey });
    },
  });
}

/**
 * Screen readers read the character at the beginning. Some computers cannot draw it, so an icon is shown
 * instead.
 */
function result({ result }: Draft) {
  if (!result) return nothing;
  const [look, sign, drawn] = result.ok
    ? (['good', '✅', 'check'] as const)
    : (['bad', '❌', 'close'] as const);
  return html`<p class="test-result ${look}"><span class="unseen">${sign}</span>${icon(drawn)} <span>${result.text}</span></p>`;
}

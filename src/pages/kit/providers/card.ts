// One provider: a card that opens when it is chosen, and shows what it needs and how its test went.

import { html, nothing } from 'lit-html';
import { icon } from '../icon.ts';
import { keyField } from '../key-field.ts';
import { workButton } from '../work-button.ts';
import { type Draft, fetchModels, testConnection } from './draft.ts';
import { type Editing, endpointFields, offeredModels, openCodexHint, typedModel } from './fields.ts';
import { modelList } from './model-list.ts';
import { hasCredentials, isComplete, type Provider } from './providers.ts';

export interface Card {
  provider: Provider;
  draft: Draft;
  isChosen: boolean;
  choose(): void;
  /** After a change of the draft. */
  draw(): void;
  /** Under the title, also while another one is chosen. */
  about: unknown;
}

export function providerCard({ provider, draft, isChosen, choose, draw, about }: Card) {
  const { key, title, tag } = provider;
  return html`<div class="provider">
    <label>
      <input class="radio" type="radio" name="ai-provider" value=${key} .checked=${isChosen} @change=${choose} />
      <b>${title}</b><span class="badge ${key === 'tarvo-ai' ? 'accent' : ''}">${tag}</span>
      ${about}
    </label>
    <div class="provider-fields" ?hidden=${!isChosen}>${fields(provider, draft, draw)}</div>
  </div>`;
}

function fields(provider: Provider, draft: Draft, draw: () => void) {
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
    const tested = testConnection(provider, draft);
    draw(); // without the last result
    await tested;
    draw();
    document.getElementById(`test-result-${key}`)?.scrollIntoView({ block: 'nearest' });
  };

  return html`
    ${keyOf(provider, draft, editing)} ${endpoint ? endpointFields(endpoint, draft, editing) : nothing}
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
    ${models === 'typed' ? typedModel(draft, editing) : nothing}
    ${workButton({
      label: key === 'tarvo-ai' && !draft.isTested ? 'Verify connection' : 'Test connection',
      waiting: 'Testing...',
      look: 'small',
      disabled: !isComplete(provider, draft.settings),
      run: test,
    })}
    <div id="test-result-${key}" role="status">${result(draft)}</div>`;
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

/** The sign stands there as a character too, which not every computer can draw. */
function result({ result }: Draft) {
  if (!result) return nothing;
  const [look, sign, drawn] = result.ok
    ? (['good', '✅', 'check'] as const)
    : (['bad', '❌', 'close'] as const);
  return html`<p class="test-result ${look}"><span class="unseen">${sign}</span>${icon(drawn)} <span>${result.text}</span></p>`;
}

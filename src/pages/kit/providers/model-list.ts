// The list of a provider's models, with a search. A model that is missing in the list can be typed.

import { html, nothing } from 'lit-html';
import type { Draft } from './draft.ts';
import type { Editing } from './fields.ts';
import type { Catalogue, CatalogueModel, Provider } from './providers.ts';

const MAX_SHOWN = 80;

export function modelList(provider: Provider, { hint }: Catalogue, draft: Draft, { change, draw }: Editing) {
  const { models, search, settings, fetched } = draft;
  const chosen = settings.model;

  const searched = ({ target }: InputEvent) => {
    const text = (target as HTMLInputElement).value.trim();
    draft.search = text;
    // If there is no list, the typed name is the model. For a server of the user's own, it appears below as
    // an entry.
    if (!provider.endpoint && models.length === 0 && text) {
      draft.isTyped = true;
      change({ model: { id: text, name: text } });
    }
    draw();
  };

  const entry = (id: string, name: string, detail: string) => html`<label>
    <input
      type="radio"
      name="model-${provider.key}"
      .checked=${id === chosen.id}
      @change=${() => {
        draft.isTyped = false;
        change({ model: { id, name: models.find((model) => model.id === id)?.name || id } });
      }}
    />
    <span class="cut">${name}</span> <small class="cut">${detail}</small>
  </label>`;

  const entries = matching(models, search).map((model) =>
    entry(model.id, model.name || model.id, detail(model)),
  );
  if (provider.endpoint && search && !models.some(({ id }) => id.toLowerCase() === search.toLowerCase())) {
    entries.push(entry(search, `Use "${search}"`, 'Custom model id'));
  }
  const empty = models.length > 0 ? 'No matches' : 'Could not fetch list. Enter the model id manually.';

  return html`<div class="model-list">
    <input class="input" aria-label="Search models" placeholder=${hint} spellcheck="false" .value=${search} @input=${searched} />
    ${entries.length > 0 ? html`<div role="radiogroup" aria-label="Models">${entries}</div>` : nothing}
    ${entries.length === 0 && fetched ? html`<p class="dim">${empty}</p>` : nothing}
    ${chosen.id ? html`<p class="selected" role="status">Selected${draft.isTyped ? ' (manual)' : ''}: ${chosen.name}</p>` : nothing}
  </div>`;
}

function matching(models: CatalogueModel[], text: string): CatalogueModel[] {
  const wanted = text.toLowerCase();
  const fits = ({ id, name }: CatalogueModel) =>
    id.toLowerCase().includes(wanted) || name?.toLowerCase().includes(wanted);
  return models.filter(fits).slice(0, MAX_SHOWN);
}

/** Providers that offer the models of many companies show the context size and price. */
function detail({ id, context_length, pricing }: CatalogueModel): string {
  const price = (perToken = '0') => `$${(Number(perToken) * 1e6).toFixed(2)}/M`;
  const { prompt, completion } = pricing ?? {};
  return [
    id,
    context_length ? `${Math.round(context_length / 1000)}k ctx` : '',
    prompt || completion ? `${price(prompt)} in · ${price(completion)} out` : '',
  ]
    .filter(Boolean)
    .join(' · ');
}

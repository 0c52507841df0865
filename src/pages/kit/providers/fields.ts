// Fields that only some providers need, in addition to a key and a model.

import { html, nothing } from 'lit-html';
import { type ModelChoice, normalizeBaseUrl } from '../../../shared/shared.ts';
import { icon } from '../icon.ts';
import { openOutside } from '../outside.ts';
import type { Draft } from './draft.ts';
import type { ProviderSettings } from './providers.ts';

const OPENCODEX_SETUP_URL = 'https://tarvo.ai/resources/opencodex';

/**
 * The fields below share this contract: a handler hands new values to `change` or flips a flag in
 * the draft and calls `draw`, and it leaves `draft.settings` untouched, because `isVerified`
 * compares that object by identity.
 */
export interface Editing {
  change(part: Partial<ProviderSettings>): void;
  /** Call this after anything else in the draft has changed. */
  draw(): void;
}

/** `endpoint` is the provider's own address. The user can enter another one. */
export function endpointFields(endpoint: string, draft: Draft, { change, draw }: Editing, about?: string) {
  const { baseUrl } = draft.settings;
  const toggle = ({ currentTarget }: Event) => {
    draft.isEndpointOpen = !draft.isEndpointOpen;
    draw();
    // The button's parent is the paragraph and the input is its next sibling, so the two must stay
    // adjacent in the template. Focusing comes after `draw()`, since a hidden input cannot take
    // the focus.
    const field = (currentTarget as Element).parentElement?.nextElementSibling as HTMLElement;
    if (draft.isEndpointOpen) field.focus();
  };
  // Runs once the edit is committed, not on each keystroke, so the address is not rewritten while
  // it is being typed. An address that is already normal causes no change, which would make an
  // earlier successful test stop counting.
  const complete = ({ target }: Event) => {
    const address = normalizeBaseUrl(entered(target));
    if (address !== entered(target)) change({ baseUrl: address });
  };
  return html`<p class="endpoint">
      <span class="cut">Endpoint: ${withoutScheme(baseUrl || endpoint)}</span>
      <button
        type="button"
        class="icon-button quiet small"
        aria-label="Configure custom base URL"
        data-tip="Configure custom base URL"
        aria-expanded=${draft.isEndpointOpen}
        @click=${toggle}
      >${icon('pencil')}</button>
    </p>
    <input
      class="input"
      aria-label="Custom base URL"
      placeholder=${endpoint}
      spellcheck="false"
      ?hidden=${!draft.isEndpointOpen}
      .value=${baseUrl}
      @input=${({ target }: Event) => change({ baseUrl: entered(target) })}
      @change=${complete}
    />
    ${about && draft.isEndpointOpen ? html`<p class="hint">${about}</p>` : nothing}`;
}

/**
 * The key can stay blank because `hasCredentials` accepts an address alone.
 */
export function openCodexHint() {
  const open = () => {
    openOutside(OPENCODEX_SETUP_URL);
    tarvo.trackEvent({ event: 'opencodex_setup_opened' });
  };
  return html`<p class="hint">
    With the independent OpenCodex bridge, leave the API key blank, enter the bridge's local URL (usually
    http://127.0.0.1:10100/v1), then fetch or type a model.
    <button type="button" class="link" @click=${open}>Setup guide →</button>
  </p>`;
}

export function offeredModels(models: ModelChoice[], { settings: { model } }: Draft, { change }: Editing) {
  // A stored model that is no longer offered stays selected until the user chooses another one.
  const offered = models.some(({ id }) => id === model.id) ? models : [model, ...models];
  // The options are drawn from `offered` in the same order, so the index finds the whole choice,
  // with its name; the option's value holds just the id.
  const choose = ({ target }: Event) =>
    change({ model: offered[(target as HTMLSelectElement).selectedIndex] });
  return html`<select class="select" aria-label="Model" @change=${choose}>
    ${offered.map(({ id, name }) => html`<option value=${id} .selected=${id === model.id}>${name}</option>`)}
  </select>`;
}

export function typedModel({ settings: { model } }: Draft, { change }: Editing) {
  // No list supplies a name here, so the id serves as both. Clearing the field leaves an empty id,
  // for which `nextNeed` asks for a model.
  const typed = ({ target }: Event) => change({ model: { id: entered(target), name: entered(target) } });
  return html`<input
    class="input"
    aria-label="Model name"
    placeholder="Model name (e.g. qwen3:14b)"
    spellcheck="false"
    .value=${model.id}
    @input=${typed}
  />`;
}

function entered(field: EventTarget | null): string {
  return (field as HTMLInputElement).value.trim();
}

function withoutScheme(address: string): string {
  return address.replace(/^https?:\/\//i, '').replace(/\/+$/, '');
}

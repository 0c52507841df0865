// The sources in which a campaign looks for people. The user decides; the model only recommends.

import { html, nothing } from 'lit-html';
import type { EmailSource } from '../../../shared/shared.ts';
import { type Form, listInput } from '../../kit/kit.ts';
import { type Reasons, SEARCH_SOURCES } from './discovery.ts';
import type { CampaignForm } from './form.ts';
import './sources.css';

export interface SourcePicker {
  /**
   * By source id. A source with a reason gets the badge and shows the reason in place of its
   * blurb; without `reasons` none is marked.
   */
  reasons?: Reasons;
  /** The model is still working on its recommendation. The checkboxes can already be used. */
  isThinking?: boolean;
  /** The label of the button that adds a search. */
  add: string;
}

/**
 * Keeps no state of its own: what is ticked comes from the form, and each edit goes back through
 * `change`. Every form with these two fields can use it.
 */
export function sourcePicker(
  form: Form<Pick<CampaignForm, 'sources' | 'searches'>>,
  { reasons = {}, isThinking = false, add }: SourcePicker,
) {
  const { name, values, change } = form;
  const toggle = (id: EmailSource) => {
    if (values.sources.includes(id)) return change({ sources: values.sources.filter((one) => one !== id) });
    // Selecting the Google source with no searches also adds an empty one, so that there is a
    // field to type in: sources [] and searches [] become ['google-local'] and ['']. Deselecting
    // it leaves the searches alone, so they are back when it is selected again.
    const isFirstSearch = id === 'google-local' && values.searches.length === 0;
    change({ sources: [...values.sources, id], ...(isFirstSearch && { searches: [''] }) });
  };
  const searches = () => html`<div class="searches">
    <h4>Google business searches</h4>
    ${listInput({
      id: `${name}-searches`,
      label: 'Google business search',
      entries: values.searches,
      placeholder: 'laundromats in Boston',
      add,
      change: (entries) => change({ searches: entries }),
    })}
  </div>`;
  // While the model is thinking, reasons are held back, so badges of an earlier recommendation do
  // not linger. The checkboxes keep working.
  return html`<div class="research-sources ${isThinking ? 'thinking' : ''}" role="group" aria-label="Where to look">${SEARCH_SOURCES.map(
    ({ id, label, blurb }) => {
      const isOn = values.sources.includes(id);
      const reason = isThinking ? undefined : reasons[id];
      return html`<div class="research-source ${reason ? 'recommended' : ''}">
        <label class="choice-card">
          <input type="checkbox" id="${name}-${id}" .checked=${isOn} @change=${() => toggle(id)} />
          <span><b>${label}</b>${reason ? html`<span class="badge accent">AI recommended</span>` : nothing}<small>${reason ?? blurb}</small></span>
        </label>
        ${isOn && id === 'google-local' ? searches() : nothing}
      </div>`;
    },
  )}</div>`;
}

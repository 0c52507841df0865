// The building blocks of what the editor shows beside a draft.

import { html, nothing } from 'lit-html';

/** Any stored value as text: a list in one line, a record with a line for each field. */
function contextText(value: unknown): string {
  if (value === undefined || value === null || value === '') return '';
  if (Array.isArray(value)) return value.map(contextText).filter(Boolean).join(', ');
  if (typeof value !== 'object') return String(value);
  return Object.entries(value)
    .filter(([, one]) => one !== undefined && one !== null && one !== '' && one !== false)
    .map(([name, one]) => `${fieldLabel(name)}: ${contextText(one)}`)
    .join('\n');
}

/** `latestInboundText` reads "Latest Inbound Text". */
function fieldLabel(name: string): string {
  const words = name.replace(/(?=[A-Z])/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** A `quote` was written by other people, a `highlight` is what matters most for the decision. */
export function contextSection(
  label: string,
  value: unknown,
  look: 'plain' | 'quote' | 'highlight' | 'warning' = 'plain',
) {
  const text = contextText(value).trim();
  return text
    ? html`<section class="context-part ${look}"><h4>${label}</h4><p>${text}</p></section>`
    : nothing;
}

export function contextFacts(facts: Record<string, unknown>) {
  const rows = Object.entries(facts)
    .map(([label, value]) => [label, contextText(value).trim()])
    .filter(([, text]) => text);
  if (rows.length === 0) return nothing;
  return html`<section class="context-part">
    <h4>Draft inputs</h4>
    <dl>${rows.map(([label, text]) => html`<div><dt>${label}</dt><dd>${text}</dd></div>`)}</dl>
  </section>`;
}

// The parts of the editor's column next to the text, which shows what the draft is based on.

import { html, nothing } from 'lit-html';

/** Formats any stored value: a list on one line, an object with one line for each field. */
function contextText(value: unknown): string {
  if (value === undefined || value === null || value === '') return '';
  if (Array.isArray(value)) return value.map(contextText).filter(Boolean).join(', ');
  if (typeof value !== 'object') return String(value);
  return Object.entries(value)
    .filter(([, one]) => one !== undefined && one !== null && one !== '' && one !== false)
    .map(([name, one]) => `${fieldLabel(name)}: ${contextText(one)}`)
    .join('\n');
}

/** Turns `latestInboundText` into "Latest Inbound Text". */
function fieldLabel(name: string): string {
  const words = name.replace(/(?=[A-Z])/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/**
 * A `quote` was written by other people. A `highlight` is the most important information for the decision.
 */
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

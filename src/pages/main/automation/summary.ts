// Summaries of schedules on the page: their lines break between the parts, not within one.

import { html, type TemplateResult } from 'lit-html';

const DOT = ' · ';

export function summaryParts(summary: string): TemplateResult[] {
  return summary
    .split(DOT)
    .map((part, index) => html`${index > 0 ? DOT : ''}<span class="part">${part}</span>`);
}

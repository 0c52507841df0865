// Formats summaries of schedules. Line breaks are only possible between the parts, and the dot disappears
// there.

import { html, type TemplateResult } from 'lit-html';

export function summaryParts(summary: string): TemplateResult {
  return html`<span class="parts">${parts(summary)}</span>`;
}

/** For use inside `.parts`. Set `goesOn` when other parts come before these. */
export function parts(summary: string, goesOn = false): TemplateResult[] {
  if (!summary) return [];
  return summary
    .split(' · ')
    .map((part, index) => html`<span class="part"><i>${goesOn || index > 0 ? ' · ' : ''}</i>${part}</span>`);
}

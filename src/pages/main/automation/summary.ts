// Summaries of schedules: lines break between the parts, and no dot is left at the break.

import { html, type TemplateResult } from 'lit-html';

export function summaryParts(summary: string): TemplateResult {
  return html`<span class="parts">${parts(summary)}</span>`;
}

/** For use inside `.parts`; `goesOn` when other parts come before these. */
export function parts(summary: string, goesOn = false): TemplateResult[] {
  if (!summary) return [];
  return summary
    .split(' · ')
    .map((part, index) => html`<span class="part"><i>${goesOn || index > 0 ? ' · ' : ''}</i>${part}</span>`);
}

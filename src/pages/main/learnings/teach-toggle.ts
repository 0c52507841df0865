// The switch beside every edit of a draft: may the agent learn from it?

import { html, nothing } from 'lit-html';

/** `teach` begins as `teachesByDefault` says; undefined means that the agent learns nothing: no switch. */
export function teachToggle(
  teach: boolean | undefined,
  change: (teach: boolean) => void,
  label = 'Learn my writing style from this edit',
) {
  if (teach === undefined) return nothing;
  return html`<label class="toggle"><input
    type="checkbox"
    role="switch"
    .checked=${teach}
    @change=${(event: Event) => change((event.target as HTMLInputElement).checked)}
  />${label}</label>`;
}

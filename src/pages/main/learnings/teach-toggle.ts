// The switch next to every edit of a draft: may the agent learn from it?

import { html, nothing } from 'lit-html';

/**
 * Begin with the value from `teachesByDefault`. If it is undefined, there is no switch, since the agent
 * learns nothing.
 */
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

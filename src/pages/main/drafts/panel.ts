// What takes the place of a draft's buttons: the question before it is rejected, or the time of a post.

import { html } from 'lit-html';
import { skipPanel } from '../queue/queue.ts';
import { nowWith, type UnderWay } from './book.ts';
import { type Chosen, closePanel, rejectDraft, scheduleDraft } from './decisions.ts';

export function panelOf(chosen: Chosen, { panel, work }: UnderWay) {
  if (!panel) return undefined;
  const draw = (changes: UnderWay = {}) => nowWith(chosen.agentId, chosen.draftId, changes);
  const cancel = () => closePanel(chosen);
  if (panel.kind === 'skip') {
    return skipPanel(panel.answer, { draw, cancel, done: (note) => rejectDraft(chosen, note) });
  }
  const pick = (event: Event) => {
    draw({ panel: { kind: 'schedule', at: (event.target as HTMLInputElement).value } });
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') cancel();
    else if (event.key === 'Enter' && event.target instanceof HTMLInputElement)
      scheduleDraft(chosen, panel.at);
    else return;
    event.preventDefault();
  };
  return html`<div class="well schedule-panel" role="group" aria-label="Schedule" @keydown=${onKey}>
    <input class="input" type="datetime-local" aria-label="Date and time" .value=${panel.at} @input=${pick} />
    <span class="buttons">
      <button class="button small quiet" @click=${cancel}>Cancel</button>
      <button
        class="button small primary"
        aria-busy=${work === 'scheduling'}
        @click=${() => scheduleDraft(chosen, panel.at)}
      >Schedule post</button>
    </span>
    <p>Pick the exact date and time. After scheduling, this moves to Schedule.</p>
  </div>`;
}

// What the sections of the modal share. Each one keeps its typed values and shows the result of its last
// request.

import { html } from 'lit-html';
import { createRef, ref } from 'lit-html/directives/ref.js';
import type { IntegrationsView } from '../../../shared/shared.ts';

export interface Section {
  /** Replaces the typed values by the stored ones. */
  fill(stored: IntegrationsView): void;
  template(): unknown;
  /** Whether there are unsaved values. Absent for a section that saves automatically. */
  isChanged?(): boolean;
}

export interface Place {
  draw(): void;
  /** Updates this section with the stored values after a change. Typed values in other sections stay. */
  refill(section: Pick<Section, 'fill'>): Promise<void>;
}

export function statusLine({ draw }: Pick<Place, 'draw'>) {
  const line = createRef<HTMLElement>();
  let shown = '';
  let isBad = false;
  const show = (text: string, bad: boolean) => {
    shown = text;
    isBad = bad;
    draw();
  };
  return {
    say: (text: string) => show(text, false),
    /** `otherwise` is the message when there is no reason. */
    fail: (error: string | undefined, otherwise: string) => show(`✕ ${error || otherwise}`, true),
    /** Runs the action of a button, then scrolls to the result, which is below the button and may be long. */
    after: (run: () => Promise<void>) => async () => {
      await run();
      line.value?.scrollIntoView({ block: 'nearest' });
    },
    template: () => html`<p class="status ${isBad ? 'bad' : ''}" role="status" ${ref(line)}>${shown}</p>`,
  };
}

/** The typed text without spaces around it. Undefined when empty, so that the stored value is kept. */
export const typed = (text: string) => text.trim() || undefined;

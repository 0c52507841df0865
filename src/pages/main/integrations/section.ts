// What the sections of the modal share. Each keeps what is typed in it, and reports on its last request.

import { html } from 'lit-html';
import { createRef, ref } from 'lit-html/directives/ref.js';
import type { IntegrationsView } from '../../../shared/shared.ts';

export interface Section {
  /** Shows what is stored, in place of what was typed. */
  fill(stored: IntegrationsView): void;
  template(): unknown;
  /** Something is typed and not saved yet; absent for a section that saves by itself. */
  isChanged?(): boolean;
}

export interface Place {
  draw(): void;
  /** Fills this section with what is stored now, after a change. What is typed in other sections stays. */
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
    /** `otherwise` stands for a refusal without a reason. */
    fail: (error: string | undefined, otherwise: string) => show(`✕ ${error || otherwise}`, true),
    /** Runs what a button starts, then scrolls to the result: a long reason is below the button. */
    after: (run: () => Promise<void>) => async () => {
      await run();
      line.value?.scrollIntoView({ block: 'nearest' });
    },
    template: () => html`<p class="status ${isBad ? 'bad' : ''}" role="status" ${ref(line)}>${shown}</p>`,
  };
}

/** The typed text without blanks around it. Undefined keeps what is stored. */
export const typed = (text: string) => text.trim() || undefined;

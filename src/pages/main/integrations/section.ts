// What the sections of the modal share. Each holds what is typed in it, and says for itself how its last request went.

import { html } from 'lit-html';
import { createRef, ref } from 'lit-html/directives/ref.js';
import type { IntegrationsView } from '../../../shared/shared.ts';

export interface Section {
  /** Shows what is stored; what was typed is gone then. */
  fill(stored: IntegrationsView): void;
  template(): unknown;
  /** Something is typed that is not saved; absent: it saves itself. */
  isChanged?(): boolean;
}

export interface Place {
  draw(): void;
  /** After a change: with what is stored now. What is typed in other sections stays. */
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
    /** Runs what a button starts, and brings into sight how it went: a long reason stands below the button. */
    after: (run: () => Promise<void>) => async () => {
      await run();
      line.value?.scrollIntoView({ block: 'nearest' });
    },
    template: () => html`<p class="status ${isBad ? 'bad' : ''}" role="status" ${ref(line)}>${shown}</p>`,
  };
}

/** What was typed, without blanks around it. Undefined keeps what is stored. */
export const typed = (text: string) => text.trim() || undefined;

// Saves a text while the user is typing, and shows whether it was saved. A refused text stays in the field.

import { html } from 'lit-html';
import type { IpcResult } from '../../../../shared/shared.ts';

const PAUSE_MS = 600;
const SAVED_MS = 1800;
const RESTING = 'Edits save automatically';

export interface Autosaved {
  draw(): void;
  isNew(): boolean;
  /** Why the text cannot be saved, as a message; empty when it can. */
  problem(): string;
  store(): Promise<IpcResult>;
}

export type Autosave = ReturnType<typeof createAutosave>;

export function createAutosave({ draw, isNew, problem, store }: Autosaved) {
  let pausing: ReturnType<typeof setTimeout> | undefined;
  let said: ReturnType<typeof setTimeout> | undefined;
  let storing = Promise.resolve(true);
  let state: { text: string; look: string } = { text: RESTING, look: '' };

  const say = (text: string, look = '') => {
    clearTimeout(said);
    state = { text, look };
    draw();
  };

  /** Saves one text after the other, so that the last one is kept. */
  function save(): Promise<boolean> {
    clearTimeout(pausing);
    removeEventListener('beforeunload', save);
    storing = storing.then(async () => {
      if (!isNew()) return true;
      if (problem()) {
        say(problem(), 'bad');
        return false;
      }
      const answer = await store();
      if (!answer.ok) {
        say(answer.error || 'Could not save this.', 'bad');
        return false;
      }
      say('Saved ✓', 'good');
      said = setTimeout(say, SAVED_MS, RESTING);
      return true;
    });
    return storing;
  }

  return {
    typed() {
      clearTimeout(pausing);
      pausing = setTimeout(save, PAUSE_MS);
      // Saves when the window is closed, so that no typed text is lost.
      addEventListener('beforeunload', save);
      if (state.look === 'bad') say(RESTING);
      else draw();
    },
    /** Call this when the user leaves the field or the dialog. */
    left: save,
    /** Returns whether everything was saved. */
    finish: save,
    canStore: () => !isNew() || !problem(),
    fail: (message: string) => say(message, 'bad'),
    hint: () => html`<small class="save-hint ${state.look}" role="status">${state.text}</small>`,
  };
}

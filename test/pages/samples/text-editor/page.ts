// An editor that saves automatically, for an agent that can change.

import { html } from 'lit-html';
import { region, startPage } from '../../../../src/pages/kit/kit.ts';
import { createTextEditor } from '../../../../src/pages/main/text-editor.ts';
import type { LiveAgent } from '../../../../src/shared/shared.ts';

/**
 * Puts a text editor into a small form, where the two refer to each other: the form draws the
 * editor's parts, and the editor redraws the form, so startPage comes after both.
 */
const state = { platform: 'twitter-post', saved: [] as string[], message: '' };

const form = region(
  () => html`${editor.field({ id: 'text', label: 'Your post' })} ${editor.counter()} ${editor.improveButton()}
    <button id="save" ?disabled=${!editor.fits()}>Save</button>
    <button id="switch" @click=${() => {
      state.platform = 'linkedin-post';
      form.draw();
    }}>LinkedIn</button>
    <p id="saved">${state.saved.at(-1)}</p><p id="message">${state.message}</p>`,
);

const editor = createTextEditor({
  text: '',
  // A function, so that each call gives the platform of that moment, also after the switch to
  // LinkedIn.
  agent: () => ({ id: 'a', platform: state.platform }) as LiveAgent,
  draw: () => form.draw(),
  changed: (text) => state.saved.push(text),
  failed(message) {
    state.message = message;
  },
});

startPage(form());

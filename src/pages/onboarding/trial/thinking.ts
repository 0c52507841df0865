// Shown instead of the browser while an agent only calls the model.

import { html } from 'lit-html';
import { ref } from 'lit-html/directives/ref.js';
import { region } from '../../kit/kit.ts';

const CAPTIONS = [
  'Researching what’s trending…',
  'Reading the latest posts…',
  'Finding a fresh angle…',
  'Drafting your post…',
  'Polishing the wording…',
];
const CAPTION_MS = 2600;

let shown = 0;
let turning: ReturnType<typeof setInterval> | undefined;

/** Runs while the element is on the page. */
function turn(element: Element | undefined): void {
  clearInterval(turning);
  shown = 0;
  if (!element) return;
  turning = setInterval(() => {
    shown = (shown + 1) % CAPTIONS.length;
    caption.draw();
  }, CAPTION_MS);
}

const caption = region(() => html`${CAPTIONS[shown]}`);

export const thinking = () => html`<section class="thinking" ${ref(turn)}>
  <i></i>
  <p class="dim" id="ob-thinking-text">${caption()}</p>
</section>`;

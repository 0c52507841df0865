// The welcome tour: seven slides over the whole window. Shown until the user has finished or skipped it once.

import { html, nothing } from 'lit-html';
import { type Overlay, openOverlay } from '../../kit/kit.ts';
import { startNewAgent } from '../agents/agents.ts';
import { slides } from './slides.ts';
import { pendingAnswer, source } from './source.ts';
import './intro.css';

/** Long enough to see the selected answer. */
const MOVE_ON_AFTER = 180;

let intro: Overlay | undefined;
let current = 0;

export function startIntro(): void {
  tarvo.onShowIntro(() => {
    current = 0;
    intro = openOverlay({ id: 'intro-overlay', look: 'intro-overlay', template });
  });
}

const all = slides({
  source: () =>
    source({
      draw: () => intro?.draw(),
      next,
      answered() {
        const asked = current;
        setTimeout(() => current === asked && next(), MOVE_ON_AFTER);
      },
    }),
  build() {
    dismiss();
    startNewAgent();
  },
});

function template() {
  const isFirst = current === 0;
  const isLast = current === all.length - 1;
  const headline = all[current].headline.join(' ');
  return html`<section class="intro" role="dialog" aria-modal="true" aria-label=${headline} tabindex="-1">
    <header>${isLast ? nothing : html`<button class="button quiet" @click=${skip}>Skip</button>`}</header>
    <div class="intro-window">
      <div class="intro-track" style="--at: ${current}">
        ${all.map(
          ({ key, eyebrow, headline, content }, index) => html`<article
            class="intro-slide ${key} ${index === current ? 'current' : ''}"
            ?inert=${index !== current}
          ><div>
            ${eyebrow ? html`<p class="eyebrow">${eyebrow}</p>` : nothing}
            <h1>${headline.map((line) => html`<span>${line} </span>`)}</h1>
            ${content()}
          </div></article>`,
        )}
      </div>
    </div>
    <footer>
      ${isFirst ? nothing : html`<button class="button quiet back" @click=${() => go(current - 1)}>← Back</button>`}
      <ol class="intro-dots" aria-hidden="true">${all.map((_, index) => html`<li class=${index === current ? 'current' : ''}></li>`)}</ol>
      ${isLast ? nothing : html`<button class="button primary next" @click=${next}>Next →</button>`}
      <p class="unseen" role="status">${current + 1} of ${all.length}: ${headline}</p>
    </footer>
  </section>`;
}

function go(slide: number): void {
  current = Math.min(Math.max(slide, 0), all.length - 1);
  intro?.draw();
  // The focused element may be on the previous slide.
  const at = document.activeElement;
  if (at && at !== document.body && !at.closest('[inert]')) return;
  intro?.element.querySelector<HTMLElement>('.next, .current .button.primary')?.focus();
}

function next(): void {
  recordPending();
  go(current + 1);
}

function skip(): void {
  recordPending();
  dismiss();
}

/** Saves a typed answer when the user leaves its slide. */
function recordPending(): void {
  if (all[current].key === 'source') pendingAnswer();
}

function dismiss(): void {
  tarvo.markIntroSeen();
  intro?.close();
}

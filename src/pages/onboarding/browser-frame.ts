// Places the agents' browser, which is a separate view on top of the page, into its frame. Hides it when the
// page has no frame.

import { html, nothing } from 'lit-html';
import { ref } from 'lit-html/directives/ref.js';
import { browserBounds, onOverlaysChange, openOverlays } from '../kit/kit.ts';

/** Animations of the layout and the window end some frames later. */
const SETTLE_AFTER = [0, 300, 900];

let frame: HTMLElement | null = null;
let settling: ReturnType<typeof setTimeout>[] = [];
const sizes = new ResizeObserver(() => place());

export function startBrowserFrame(): void {
  // The page before this one may still be showing the browser.
  tarvo.setTrialBrowser(false);
  tarvo.setBrowserBounds(null);
  addEventListener('resize', place);
  document.addEventListener('scroll', (event) => isAround(event.target) && place(), {
    capture: true,
    passive: true,
  });
  tarvo.onBrowserBoundsResync(place);
  onOverlaysChange(place);
}

/** With `rests`, only the browser's last picture is shown, and others can use the browser. */
export const browserFrame = (id: string, { rests = false, text = '' } = {}) =>
  html`<div id=${id} class="browser-frame" ?data-rests=${rests} ${ref(find)}>${text ? html`<p class="faint">${text}</p>` : nothing}</div>`;

const isAround = (scrolled: EventTarget | null) => frame !== null && (scrolled as Node).contains(frame);

/** The removal of the old frame and the creation of the new one are reported in any order. */
function find(): void {
  queueMicrotask(() => {
    const next = document.querySelector<HTMLElement>('.browser-frame');
    if (next === frame) return;
    if (frame) sizes.unobserve(frame);
    frame = next;
    if (frame) sizes.observe(frame);
    place();
  });
}

function place(): void {
  settling.forEach(clearTimeout);
  settling = [];
  if (!frame || openOverlays().length > 0) tarvo.setBrowserBounds(null);
  else settling = SETTLE_AFTER.map((delay) => setTimeout(report, delay));
}

function report(): void {
  if (!frame?.isConnected) return;
  const bounds = browserBounds(frame, frame.closest('.step') ?? undefined);
  tarvo.setBrowserBounds('rests' in frame.dataset ? { ...bounds, rests: true } : bounds);
}

// The live browser is a view of its own, laid over the page at the rectangle that the page reports. This
// keeps it inside its frame on the Actions tab, and hides it everywhere else.

import { html } from 'lit-html';
import { ref } from 'lit-html/directives/ref.js';
import { browserBounds, onOverlaysChange, openOverlays, region } from '../kit/kit.ts';
import { liveLine } from './sidebar-model.ts';
import { onAgentsChange, runningIds, state } from './state.ts';

/** Window animations end some frames after the last resize event. */
const SETTLE_AFTER = [250, 900];
const GLOW_MS = 9000;

const view = { shown: false, aiActive: false };
let settling: ReturnType<typeof setTimeout>[] = [];
let fading: ReturnType<typeof setTimeout> | undefined;

/** The frame of the browser; while no page is open, it says what will appear here. */
export const browserHost = region(
  () => html`<div id="browser-host" class="gives-way ${view.aiActive ? 'ai-active' : ''}" ${ref(measure)}>
    ${view.shown ? '' : html`<p id="browser-host-empty">${whatComes()}</p>`}
  </div>`,
);

/**
 * An agent may run before any page is open, since it begins with other work, such as questions to the model.
 */
function whatComes(): string {
  const running = liveLine(state.agentsMap.values(), runningIds());
  return running
    ? `${running}. Pages appear here as they open.`
    : 'The live browser appears here while an agent runs.';
}

const sizes = new ResizeObserver(syncBrowserBoundsSettled);

function measure(element: Element | undefined): void {
  if (element) sizes.observe(element);
}

export function startBrowserView(): void {
  addEventListener('resize', syncBrowserBoundsSettled);
  tarvo.onBrowserBoundsResync(syncBrowserBoundsSettled);
  onOverlaysChange(() => {
    // Also called while another tab shows: hiding the browser gives the keyboard back to the page.
    syncBrowserBounds(browserTabActive());
    syncBrowserBoundsSettled();
  });
  tarvo.onBrowserMeta(({ url }) => {
    view.shown = url !== '' && !url.startsWith('data:');
    browserHost.draw();
  });
  onAgentsChange(() => browserHost.draw());
  // If the set-up was left in the middle of a trial, it may still hold the browser.
  tarvo.setTrialBrowser(false);
  syncBrowserBounds(browserTabActive());
}

export function browserTabActive(): boolean {
  return state.tab === 'browser';
}

export function syncBrowserBounds(visible: boolean): void {
  if (!visible || openOverlays().length > 0) {
    tarvo.setBrowserBounds(null);
    return;
  }
  const host = document.getElementById('browser-host');
  if (host) tarvo.setBrowserBounds(browserBounds(host));
}

/** Reports the rectangle now, and again when the layout has settled. */
export function syncBrowserBoundsSettled(): void {
  if (!browserTabActive()) return;
  syncBrowserBounds(true);
  settling.forEach(clearTimeout);
  settling = SETTLE_AFTER.map((delay) =>
    setTimeout(() => browserTabActive() && syncBrowserBounds(true), delay),
  );
}

/** Light moves around the frame while an agent works; it fades unless it is renewed. */
export function setBrowserAiActive(active: boolean): void {
  clearTimeout(fading);
  if (active) fading = setTimeout(setBrowserAiActive, GLOW_MS, false);
  if (view.aiActive === active) return;
  view.aiActive = active;
  browserHost.draw();
}

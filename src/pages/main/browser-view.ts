// The live browser is a separate view on top of the page, at the position that the page reports. This file
// keeps it inside its frame on the Actions tab, and hides it everywhere else.

import { html } from 'lit-html';
import { ref } from 'lit-html/directives/ref.js';
import { browserBounds, onOverlaysChange, openOverlays, region } from '../kit/kit.ts';
import { liveLine } from './sidebar-model.ts';
import { onAgentsChange, runningIds, state } from './state.ts';

/** Animations of the window end some frames after the last resize event. */
const SETTLE_AFTER = [250, 900];
const GLOW_MS = 9000;

const view = { shown: false, aiActive: false };
let settling: ReturnType<typeof setTimeout>[] = [];
let fading: ReturnType<typeof setTimeout> | undefined;

/** The frame of the browser. While no page is open, it contains an explanation. */
export const browserHost = region(
  () => html`<div id="browser-host" class="gives-way ${view.aiActive ? 'ai-active' : ''}" ${ref(measure)}>
    ${view.shown ? '' : html`<p id="browser-host-empty">${whatComes()}</p>`}
  </div>`,
);

/** An agent may already be running before a page is open, for example while it waits for the model. */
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
    // Also called while another tab is shown: hiding the browser returns the focus to the page.
    syncBrowserBounds(browserTabActive());
    syncBrowserBoundsSettled();
  });
  tarvo.onBrowserMeta(({ url }) => {
    view.shown = url !== '' && !url.startsWith('data:');
    browserHost.draw();
  });
  onAgentsChange(() => browserHost.draw());
  // If the user left the set-up during a trial, the trial may still be using the browser.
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

/** Reports the position now, and again when the layout no longer changes. */
export function syncBrowserBoundsSettled(): void {
  if (!browserTabActive()) return;
  syncBrowserBounds(true);
  settling.forEach(clearTimeout);
  settling = SETTLE_AFTER.map((delay) =>
    setTimeout(() => browserTabActive() && syncBrowserBounds(true), delay),
  );
}

/** Light moves around the frame while an agent works. It stops unless this is called again. */
export function setBrowserAiActive(active: boolean): void {
  clearTimeout(fading);
  if (active) fading = setTimeout(setBrowserAiActive, GLOW_MS, false);
  if (view.aiActive === active) return;
  view.aiActive = active;
  browserHost.draw();
}

// The live browser is laid over the page from outside, at the rectangle that the page reports. Here it
// is kept inside its frame on the Actions tab, and away from everything else.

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

/** The frame; while the browser shows no page, it says what will appear here. */
export const browserHost = region(
  () => html`<div id="browser-host" class="gives-way ${view.aiActive ? 'ai-active' : ''}" ${ref(measure)}>
    ${view.shown ? '' : html`<p id="browser-host-empty">${whatComes()}</p>`}
  </div>`,
);

/** Agents begin with what needs no page, such as questions to the model. */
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
    // Also from another tab: hiding is what gives the keyboard back to the page.
    syncBrowserBounds(browserTabActive());
    syncBrowserBoundsSettled();
  });
  tarvo.onBrowserMeta(({ url }) => {
    view.shown = url !== '' && !url.startsWith('data:');
    browserHost.draw();
  });
  onAgentsChange(() => browserHost.draw());
  // A page that was left in the middle of a trial run may have kept the browser.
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

/** Now, and again when the layout has come to rest. */
export function syncBrowserBoundsSettled(): void {
  if (!browserTabActive()) return;
  syncBrowserBounds(true);
  settling.forEach(clearTimeout);
  settling = SETTLE_AFTER.map((delay) =>
    setTimeout(() => browserTabActive() && syncBrowserBounds(true), delay),
  );
}

/** Light travels around the frame while an agent works; it fades when nothing renews it. */
export function setBrowserAiActive(active: boolean): void {
  clearTimeout(fading);
  if (active) fading = setTimeout(setBrowserAiActive, GLOW_MS, false);
  if (view.aiActive === active) return;
  view.aiActive = active;
  browserHost.draw();
}

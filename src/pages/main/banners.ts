// Banners about the whole application. They are above the page and do not cover it.

import { html, nothing } from 'lit-html';
import { isDone, region, workButton } from '../kit/kit.ts';
import { syncBrowserBounds } from './browser-view.ts';
import { state } from './state.ts';

let expired = false;

export const pausedBanner = region(() =>
  state.sessionPaused
    ? html`<div class="session-paused" role="status">
        <span>Automatic runs paused for this session. Saved schedules are unchanged.</span>
        ${workButton({ label: 'Resume automatic runs', look: 'small', run: resume })}
      </div>`
    : nothing,
);

export const expiredBanner = region(() =>
  expired
    ? html`<p class="session-expired" role="alert">Your session has expired. Please sign out and sign back in.</p>`
    : nothing,
);

export function startBanners(): void {
  const look = () => tarvo.getAutomationSessionState().then((session) => setPaused(session.paused));
  look();
  // The warning may mean that automation has stopped, so this is checked as well.
  tarvo.onWarnings(look);
  tarvo.onSessionExpired(() => {
    syncBrowserBounds(false);
    expired = true;
    expiredBanner.draw();
  });
}

function setPaused(paused: boolean): void {
  state.sessionPaused = paused;
  pausedBanner.draw();
}

async function resume(): Promise<void> {
  if (await isDone(tarvo.resumeAutomationSession(), 'Could not resume')) setPaused(false);
}

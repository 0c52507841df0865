// While the user is working in the browser, agents wait. This bar says so, and has a button that returns the
// browser to them.

import { html, nothing } from 'lit-html';
import { region } from '../../kit/kit.ts';

let session: { label: string | null; waiting: number } | undefined;

export function startSessionBar(): void {
  tarvo.onUserBrowserSession((told) => {
    session = told.active ? told : undefined;
    sessionBar.draw();
  });
}

export const sessionBar = region(() => {
  if (!session) return nothing;
  const { label, waiting } = session;
  const who = `${waiting} agent${waiting === 1 ? ' is' : 's are'} waiting for you to finish.`;
  return html`<div id="user-browser-bar" class="banner waiting" role="status">
    <p><b>${label || "You're using the browser"}.</b> ${waiting > 0 ? who : 'Agents will wait until you finish.'}</p>
    <button class="button small" @click=${() => tarvo.releaseUserBrowser()}>Done</button>
  </div>`;
});

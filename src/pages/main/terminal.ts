// The tab with the terminal logs, which is not listed in the sidebar.

import { html } from 'lit-html';
import { clearFeed, logFeed } from './log.ts';
import { type MainTab, tabHeader } from './tabs.ts';

export const terminalTab: MainTab = {
  key: 'log',
  label: 'Terminal logs',
  icon: 'terminal',
  unlisted: true,
  content: () => html`
    ${tabHeader('Terminal Logs', undefined, html`<button class="button" @click=${clear}>Clear</button>`)}
    <div class="card terminal">${logFeed('log-container')}</div>`,
};

/** Also deletes the stored lines. Otherwise they would be back when the page is loaded again. */
function clear(): void {
  clearFeed('log-container');
  tarvo.clearLogHistory();
}

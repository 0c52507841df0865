// The tab of the terminal logs. Nothing in the sidebar leads to it.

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

/** Clears the stored lines too, which the next load of the page would bring back. */
function clear(): void {
  clearFeed('log-container');
  tarvo.clearLogHistory();
}

// The Actions tab: the live browser, and beside it what the agents report.

import { html, nothing } from 'lit-html';
import { icon, region } from '../../kit/kit.ts';
import { browserHost, setBrowserAiActive, syncBrowserBoundsSettled } from '../browser-view.ts';
import { logFeed } from '../log.ts';
import { liveLine } from '../sidebar-model.ts';
import { onAgentsChange, runningIds, state } from '../state.ts';
import { activateTab, type MainTab, tabNavigation } from '../tabs.ts';
import './actions.css';

const WIDE_KEY = 'tarvo.browserLogWide';
const IDLE = 'Idle — no agent running';

const browser = {
  label: IDLE,
  url: '',
  wide: localStorage.getItem(WIDE_KEY) === '1',
};

export const actionsTab: MainTab = {
  key: 'browser',
  label: 'Actions',
  icon: 'globe',
  mark: () =>
    liveLine(state.agentsMap.values(), runningIds())
      ? html`<i id="sb-nav-live" class="dot good live" role="img" aria-label="An agent is running" data-tip="An agent is running"></i>`
      : nothing,
  content: () => html`${bar()}${panes()}`,
};

export function startActions(): void {
  onAgentsChange(() => tabNavigation.draw());
  tarvo.onShowAgentBrowser(({ agentId, label, switchTab }) => {
    const agent = agentId ? state.agentsMap.get(agentId) : undefined;
    browser.label = label || (agent ? `Running: ${agent.personaName || agent.id}` : 'Agent running…');
    bar.draw();
    setBrowserAiActive(true);
    if (switchTab !== false) activateTab('browser');
  });
  tarvo.onAgentStatus(({ running }) => {
    if (running === false) rest();
  });
  tarvo.onUserBrowserSession(({ active }) => {
    if (!active) rest();
  });
  tarvo.onBrowserMeta(({ url }) => {
    browser.url = !url || url.startsWith('data:') ? '' : url;
    bar.draw();
  });
  tarvo.onStatus(({ status }) => {
    if (status !== 'needs-login') setBrowserAiActive(status === 'running');
  });
}

/** Who used the browser has finished. The page stays, to be looked at. */
function rest(): void {
  if (runningIds().size > 0) return;
  browser.label = IDLE;
  bar.draw();
}

const bar = region(
  () => html`<header class="browser-bar">
    <h1 id="browser-agent" class="cut" data-tip=${browser.label}>${browser.label}</h1>
    <span id="browser-url" class="cut" data-tip=${browser.url || nothing}>${browser.url}</span>
  </header>`,
);

const panes = region(
  () => html`<div class="browser-panes ${browser.wide ? 'wide' : ''}">
    <section id="browser-log" class="card" aria-labelledby="browser-log-title">
      <header>
        <h2 id="browser-log-title">Chain of thought</h2>
        <button
          class="icon-button quiet small"
          aria-label="Widen / narrow this panel"
          aria-pressed=${browser.wide}
          data-tip="Widen / narrow this panel"
          @click=${changeWidth}
        >${icon('widen')}</button>
      </header>
      ${logFeed('browser-log-feed')}
    </section>
    ${browserHost()}
  </div>`,
);

function changeWidth(): void {
  browser.wide = !browser.wide;
  localStorage.setItem(WIDE_KEY, browser.wide ? '1' : '0');
  panes.draw();
  syncBrowserBoundsSettled();
}

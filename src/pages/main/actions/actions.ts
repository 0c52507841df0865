// The Actions tab: the live browser, and next to it the drafts that wait for the user and the agents' log.

import { html, nothing } from 'lit-html';
import { type LiveAgent, platformFacts } from '../../../shared/shared.ts';
import { hasUserMovedOnSince, icon, isUserActive, region } from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import {
  browserHost,
  browserTabActive,
  setBrowserAiActive,
  syncBrowserBoundsSettled,
} from '../browser-view.ts';
import { logFeed } from '../log.ts';
import { isQueueEmpty, keyHints, onEmptyChange, openQueue, queueSection, view } from '../queue/queue.ts';
import { liveLine } from '../sidebar-model.ts';
import { onAgentsChange, runningIds, state } from '../state.ts';
import { activateTab, type MainTab, tabNavigation } from '../tabs.ts';
import { sessionBar, startSessionBar } from './session-bar.ts';
import './actions.css';

const WIDE_KEY = 'tarvo.browserLogWide';

const browser = {
  /** What the browser is used for now; empty between runs. */
  label: '',
  /** The agent whose name is in the label. */
  agentId: null as string | null,
  url: '',
  wide: localStorage.getItem(WIDE_KEY) === '1',
  /** The user needs the page now, to log in or to send a message by hand. */
  forUser: false,
  /** The log below the queue. With `auto`, it is hidden while there are drafts. */
  log: 'auto' as 'auto' | 'shown' | 'hidden',
};

export const actionsTab: MainTab = {
  key: 'browser',
  label: 'Actions',
  icon: 'globe',
  mark: () =>
    liveLine(state.agentsMap.values(), runningIds())
      ? html`<i id="sb-nav-live" class="dot good live" role="img" aria-label="An agent is running" data-tip="An agent is running"></i>`
      : nothing,
  choose: () => showActionsPane(),
  content: () => html`${bar()}${panes()}`,
};

export function startActions(): void {
  onAgentsChange(() => {
    tabNavigation.draw();
    bar.draw();
  });
  onEmptyChange(() => chainOfThought.draw());
  startSessionBar();
  tarvo.onShowAgentBrowser(({ agentId, label, switchTab, askedAt, userOn }) => {
    const agent = agentId ? state.agentsMap.get(agentId) : undefined;
    browser.label = label || nameRun(agent);
    browser.agentId = agentId;
    bar.draw();
    setForUser(userOn === 'agent');
    setBrowserAiActive(true);
    const isHidden = switchTab === false;
    // If the user is busy with something else, only the sidebar tells them, with a "Watch" button.
    const isWelcome = askedAt ? !hasUserMovedOnSince(askedAt) : !isUserActive();
    if (!isHidden && !isWelcome) return;
    if (agent && writesMessages(agent) && !isReviewing(isHidden)) openQueue(agent.id);
    // When an e-mail agent searches at the user's request, its drafts appear on the Outreach tab, so the user
    // stays there.
    const isAwaited = agent?.platform === 'email-outreach' && state.tab === 'outreach';
    if (isHidden || isAwaited) return;
    if (!userOn) tarvo.showAgentView();
    activateTab('browser');
  });
  tarvo.onAgentStatus(({ agentId, running }) => {
    if (running === false) rest(agentId);
  });
  tarvo.onUserBrowserSession(({ active }) => {
    if (active) return;
    setForUser(false);
    rest();
  });
  tarvo.onBrowserMeta(({ url }) => {
    browser.url = !url || url.startsWith('data:') ? '' : url;
    bar.draw();
  });
  tarvo.onStatus(({ status }) => {
    if (status !== 'needs-login') setBrowserAiActive(status === 'running');
  });
}

function setForUser(on: boolean): void {
  if (browser.forUser === on) return;
  browser.forUser = on;
  panes.draw();
}

/** Shows the tab with the queue of one agent, or of all. Resolves when everything was read again. */
export async function showActionsPane(agentId = 'all'): Promise<void> {
  const opened = openQueue(agentId);
  if (state.tab === 'browser') panes.draw();
  else activateTab('browser');
  syncBrowserBoundsSettled();
  await opened;
}

function writesMessages({ platform }: LiveAgent): boolean {
  return platformFacts(platform)?.purpose === 'message';
}

/**
 * While agents work in the background, the queue stays as it is if the user is reading it or has just left
 * it.
 */
function isReviewing(isHidden: boolean): boolean {
  return view.isOpen && view.items.size > 0 && (isHidden || browserTabActive());
}

/** The run that was using the browser has ended. The page stays open, so that the user can look at it. */
function rest(agentId?: string): void {
  const [next, ...others] = runningIds();
  // Another agent may only have published a text, while the run that is shown continues.
  if (next && agentId !== browser.agentId) return;
  browser.label = next ? nameRun(others.length === 0 ? state.agentsMap.get(next) : undefined) : '';
  browser.agentId = next ?? null;
  bar.draw();
}

const nameRun = (agent?: LiveAgent) => (agent ? `Running: ${agentName(agent)}` : 'Agent running…');

const bar = region(() => {
  // The agent's name is only known once its run is using the browser.
  const label = browser.label || (runningIds().size > 0 ? nameRun() : 'Idle — no agent running');
  return html`<header class="browser-bar">
    <h1 id="browser-agent" class="cut" data-tip=${label}>${label}</h1>
    <span id="browser-url" class="cut" data-tip=${browser.url || nothing}>${browser.url}</span>
  </header>`;
});

const panes = region(
  () => html`<div class="browser-panes ${browser.wide ? 'wide' : ''} ${view.isOpen ? 'with-queue' : ''} ${browser.forUser ? 'for-user' : ''}">
    <div class="card browser-side">
      ${sessionBar()}
      ${queueSection(widthButton())}
      ${chainOfThought()}
    </div>
    ${browserHost()}
  </div>`,
);

const chainOfThought = region(() => {
  const isShown = !view.isOpen || (browser.log === 'auto' ? isQueueEmpty() : browser.log === 'shown');
  const toggle = () => {
    browser.log = isShown ? 'hidden' : 'shown';
    chainOfThought.draw();
  };
  const header = view.isOpen
    ? html`${view.items.size > 0 ? keyHints() : nothing}<button
        id="browser-log-title"
        class="button quiet small"
        aria-expanded=${isShown}
        @click=${toggle}
      >Chain of thought${icon('right')}</button>`
    : html`<h2 id="browser-log-title">Chain of thought</h2>${widthButton()}`;
  return html`<section id="browser-log" aria-labelledby="browser-log-title">
    <header>${header}</header>
    ${isShown ? logFeed('browser-log-feed') : nothing}
  </section>`;
});

function widthButton() {
  return html`<button
    class="icon-button quiet small"
    aria-label="Widen / narrow this panel"
    aria-pressed=${browser.wide}
    data-tip="Widen / narrow this panel"
    @click=${changeWidth}
  >${icon('widen')}</button>`;
}

function changeWidth(): void {
  browser.wide = !browser.wide;
  localStorage.setItem(WIDE_KEY, browser.wide ? '1' : '0');
  panes.draw();
  syncBrowserBoundsSettled();
}

// The Analytics tab: whom the agents have reached, how and where, according to the activity log.

import { html } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import type { AnalyticsRange } from '../../../shared/shared.ts';
import { emptyState, failedState, loadingState, region, tabs } from '../../kit/kit.ts';
import { isLiveAgent, state } from '../state.ts';
import { activateTab, type MainTab, tabHeader } from '../tabs.ts';
import { activityTable, showActivity } from './activity-table.ts';
import { startCharts } from './chart.ts';
import { charts } from './charts.ts';
import { openExport } from './export.ts';
import { figures, type Summary } from './figures.ts';
import { RANGES } from './labels.ts';
import './analytics.css';

/** Several actions at once lead to a single update. */
const REFRESH_AFTER = 350;

/**
 * Loads at each showing of the tab through shown, because refresh skips the work while another tab
 * is open. The key is also what refresh compares with state.tab.
 */
export const analyticsTab: MainTab = {
  key: 'runs',
  label: 'Analytics',
  icon: 'chart',
  content: () => html`
    ${tabHeader(
      'Analytics',
      'See who your agents reached and how.',
      html`<button class="button" @click=${() => openExport(range)}>Export CSV</button>`,
    )}
    <div id="runs-dashboard">${dashboard()}</div>`,
  shown: load,
};

/**
 * Meant to be called once, as each call would add another pair of listeners. The chart defaults
 * are set first, before a chart can be drawn.
 */
export function startAnalytics(): void {
  startCharts();
  tarvo.onInit(refresh);
  let waiting: ReturnType<typeof setTimeout> | undefined;
  tarvo.onAction(({ agentId, type }) => {
    // Research reaches nobody, so it cannot change the figures, and an action without an agent is
    // passed over too.
    if (!agentId || type === 'research') return;
    // Each action restarts the wait. Actions at 0, 100 and 200 ms lead to one refresh at 550 ms.
    clearTimeout(waiting);
    waiting = setTimeout(refresh, REFRESH_AFTER);
  });
}

/** While the tab is hidden, nothing is loaded; it updates when it is shown. */
function refresh(): void {
  if (state.tab === analyticsTab.key) load();
}

let range: AnalyticsRange = '24h';
let isLoading = false;
let loads = 0;
/** Has no summary when nothing happened in the period. */
interface Period {
  /**
   * Three outcomes are told apart: a summary, no summary but older activity, and neither.
   */
  summary?: Summary;
  hasOlder?: boolean;
}

/** The period that was loaded last. */
let period: Period | 'failed' | undefined;

/** If the user chooses several periods quickly, only the result for the last one is used. */
async function load(): Promise<void> {
  // Each load takes a number, and after the wait only the holder of the latest one may change the
  // state. An outdated load also leaves isLoading alone, since the newer one is still running.
  const turn = ++loads;
  isLoading = true;
  dashboard.draw();
  const found = await read(range).catch(() => 'failed' as const);
  if (turn !== loads) return;
  isLoading = false;
  period = found;
  dashboard.draw();
  // Comes after the drawing and is not awaited, so the figures show before the rows of the table
  // arrive. Without a summary the table is not on the page and needs no rows.
  if (found !== 'failed' && found.summary) showActivity(range);
}

async function read(range: AnalyticsRange): Promise<Period> {
  const summary = await tarvo.getAnalyticsSummary({ range });
  // An empty period is reported without its summary, so that the dashboard can offer a next step
  // instead of rows of zeros.
  if (actions(summary) > 0) return { summary };
  // With the whole history already searched, there is nothing older to look for.
  if (range === 'all') return {};
  // One row is enough to know that there is a history.
  const older = await tarvo.getAnalyticsActions({ range: 'all', limit: 1 });
  return { hasOlder: older.length > 0 };
}

function actions({ totals }: Summary): number {
  // Totals missing from the answer count as 0, so 3 public actions and 2 emails alone give 5.
  const { public_actions = 0, dms = 0, emails = 0, content = 0 } = totals;
  return public_actions + dms + emails + content;
}

/**
 * The guard builds the content again only when period is a new value. While a load runs, just
 * aria-busy changes, and the old figures and charts stay in place.
 */
const dashboard = region(
  () => html`<header class="titled">
      <div>
        <h2>People reached</h2>
        <p>Confirmed contact across public conversations, DMs, and email</p>
      </div>
      ${tabs({ label: 'Period', look: 'segments', tabs: RANGES, selected: range, select: choose })}
    </header>
    <div class="period" aria-busy=${isLoading}>${guard([period], content)}</div>`,
);

function choose(chosen: AnalyticsRange): void {
  // Must be set before load, which reads it for its request.
  range = chosen;
  load();
}

/**
 * Loading is shown only before the first result. Later loads keep the previous content until the
 * new one is there.
 */
function content() {
  if (!period) return loadingState();
  if (period === 'failed') return failedState('What your agents did could not be read.', load);
  const { summary, hasOlder } = period;
  return summary ? html`${figures(summary)} ${charts(summary)} ${activityTable()}` : nothingYet(hasOlder);
}

/**
 * Goes from the most basic lack to the least: no agent, then nothing in this period, then nothing
 * at all. The order matters, since a user without agents may still have older activity and is
 * asked to create one first.
 */
function nothingYet(hasOlder = false) {
  const next = (title: string, text: string, label: string, press: () => void) =>
    emptyState({
      icon: 'chart',
      title,
      text,
      action: html`<button class="button primary" @click=${press}>${label}</button>`,
    });
  const showAgents = () => activateTab('dashboard');
  if (!hasAgents()) {
    return next(
      'Start reaching people',
      'Create an agent and confirmed results will appear here automatically.',
      'Create agent',
      showAgents,
    );
  }
  if (hasOlder) {
    return next(
      'No outreach in this period',
      'Your history is still available. Choose a broader time range to see it.',
      'Show all time',
      () => choose('all'),
    );
  }
  return next(
    'Your first results will show here',
    'Run an agent to start building reach, engagement, and publishing history.',
    'Go to Agents',
    showAgents,
  );
}

function hasAgents(): boolean {
  // Decides between creating an agent and running one, so entries that isLiveAgent rejects do not
  // count.
  return [...state.agentsMap.values()].some(isLiveAgent);
}

// The queue next to the live browser: title and count, the agents' tabs, the bar, and the list.

import { html, nothing } from 'lit-html';
import { draftsCap, type LiveAgent } from '../../../shared/shared.ts';
import {
  emptyState,
  failedState,
  loadingState,
  logo,
  platformBrand,
  region,
  type Tab,
  tabs,
} from '../../kit/kit.ts';
import { isHumanInLoop } from '../agent-groups.ts';
import { agentName } from '../agent-name.ts';
import { drawAbove, drawRows, queueRow, queueRows } from './rows.ts';
import { openCount, otherView, queueAgents, queueSources } from './sources.ts';
import { agentsInView, view } from './view.ts';
import './queue.css';

/** `tools` are shown to the right of the title. */
export const queueSection = region((tools: unknown) =>
  view.isOpen
    ? html`<section class="queue" aria-labelledby="queue-title">
        <header>
          <h2 id="queue-title">${title()}</h2>${countLine()}
          ${queueTools()}<span class="tools">${tools}</span>
        </header>
        ${agentTabs()} ${queueBar()} ${kept()} ${queueRows()} ${notice()}
      </section>`
    : nothing,
);

const queueTools = region(() =>
  otherView(view.filter) ? nothing : queueSources().map((source) => source.tools?.() ?? nothing),
);

const title = region(() => otherView(view.filter)?.title ?? 'Actions queue');

/** True when no item is waiting for the user. */
export function isQueueEmpty(): boolean {
  // Another view draws its own list, so it counts as not empty even without items; this also keeps
  // `notice` hidden there.
  return view.items.size === 0 && !otherView(view.filter);
}

/**
 * Starts as true, so the first draw that finds items tells the listeners, while a first draw
 * without any stays silent.
 */
let wasEmpty = true;

/** Draws the whole queue, after items or agents were added or removed. */
export function drawQueue(): void {
  if (!view.isOpen) return;
  const { filter } = view;
  // This must come first: `drawRows` updates `view.items`, which the emptiness check and the
  // notice read, and it may also change `view.filter`, hence the copy above.
  drawRows();
  const isEmpty = isQueueEmpty();
  // Listeners hear only of a change, not of every draw. `wasEmpty` is set after the loop, so a
  // listener must not call `drawQueue` directly, or it would be notified again without end.
  if (isEmpty !== wasEmpty) for (const listener of emptyListeners) listener();
  wasEmpty = isEmpty;
  title.draw();
  notice.draw();
  agentTabs.draw();
  drawQueueBar();
  if (view.filter !== filter) revealTab(); // the selected agent was deleted
}

export function drawQueueBar(): void {
  countLine.draw();
  queueTools.draw();
  queueBar.draw();
  // `kept` stands above the rows, so a change in its height would push them; `drawAbove` holds the
  // rows in use where they are.
  drawAbove(() => kept.draw());
}

/** Shown instead of the rows. */
const notice = region(() => {
  if (!isQueueEmpty()) return nothing;
  // Loading is checked before failure, so an error does not show until all sources have answered.
  // The retry loads only the sources that failed.
  if (view.isLoading) return loadingState();
  const failed = queueSources().filter((source) => source.hasFailed?.());
  if (failed.length > 0) {
    return failedState('What waits for you could not be read.', () => {
      for (const source of failed) source.load();
    });
  }
  return emptyState({
    icon: 'inbox',
    title: 'No approvals waiting.',
    text: 'What agents write for your review shows here before anybody else sees it.',
  });
});

const countLine = region(() => {
  const agents = agentsInView();
  // A remark is about one agent, so sources are asked only when exactly one is in view. Empty
  // remarks drop out below, together with their dot.
  const remarks = agents.length === 1 ? queueSources().map((source) => source.remark?.(agents[0].id)) : [];
  const parts = [countText(agents), ...remarks.map((remark) => remark && `· ${remark}`)];
  const text = otherView(view.filter) ? '' : parts.filter(Boolean).join(' ');
  return html`<span id="queue-count" class="cut" data-tip=${text}>${text}</span>`;
});

/**
 * With a cap of 5, one agent with 5 items gives "· 5 to review of 5 · drafting paused". Two agents
 * with 5 and 2 items give "· 7 to review · 1 agent paused at cap".
 */
function countText(agents: LiveAgent[]): string {
  const counts = agents.map((agent) => ({ agent, count: openCount(agent.id) }));
  const total = counts.reduce((sum, { count }) => sum + count, 0);
  if (total === 0) return '';
  const isFull = ({ agent, count }: (typeof counts)[number]) =>
    isHumanInLoop(agent) && agent.platform !== 'email-outreach' && count >= draftsCap(agent);
  const full = counts.filter(isFull);
  const text = `· ${total} to review`;
  if (full.length === 0) return text;
  if (agents.length === 1) return `${text} of ${draftsCap(agents[0])} · drafting paused`;
  return `${text} · ${full.length} agent${full.length > 1 ? 's' : ''} paused at cap`;
}

const queueBar = region(() => {
  if (view.filter === 'all') return nothing;
  const other = otherView(view.filter);
  const all = other ? [other.bar] : queueSources().map((source) => source.bar?.(view.filter));
  // Only undefined is dropped. A source without a bar must return that and not `nothing`, which
  // would leave an empty wrapper.
  const parts = all.filter((part) => part !== undefined);
  return parts.length > 0 ? html`<div class="queue-bar">${parts}</div>` : nothing;
});

const kept = region(() =>
  otherView(view.filter) ? nothing : queueSources().map((source) => source.kept?.() ?? nothing),
);

const agentTabs = region(() => {
  const agents = queueAgents();
  if (agents.length === 0) return nothing;
  const counted = agents.map((agent) => ({ agent, count: openCount(agent.id) }));
  const all: Tab<string> = {
    key: 'all',
    label: 'All',
    count: counted.reduce((sum, { count }) => sum + count, 0) || undefined,
  };
  return html`<div class="queue-tabs">${tabs({
    label: 'Whose drafts to show',
    selected: view.filter,
    select: show,
    tabs: [
      all,
      ...counted.map(({ agent, count }) => ({
        key: agent.id,
        label: agentName(agent),
        mark: logo(platformBrand(agent.platform)),
        count: count || undefined,
      })),
    ],
  })}</div>`;
});

/** Shows another list, scrolled to its top. */
export function show(filter: string): void {
  // Remembered because `drawRows` will already find `view.current` cleared, and so cannot redraw
  // the row that was current until now.
  const before = view.current;
  view.filter = filter;
  view.current = null;
  view.hasMoved = false;
  view.items = new Map();
  drawQueue();
  if (before && before !== view.current) queueRow.draw(before); // the same list is not drawn again
  document.querySelector('.queue-rows')?.scrollTo(0, 0);
  revealTab();
  // Passes `view.filter` and not the argument, since `drawQueue` may have replaced a filter whose
  // agent is gone.
  for (const listener of filterListeners) listener(view.filter);
}

const emptyListeners: (() => void)[] = [];

/** Called when the queue becomes empty, and when it no longer is. */
export function onEmptyChange(listener: () => void): void {
  emptyListeners.push(listener);
}

const filterListeners: ((filter: string) => void)[] = [];

/** Called with the agent whose items are now shown, or with `all`. */
export function onFilter(listener: (filter: string) => void): void {
  // Runs at each later `show`, even for the same filter again, but not at registration.
  filterListeners.push(listener);
}

/** Scrolls the selected tab to the middle, so that the tabs next to it can be clicked. */
export function revealTab(): void {
  const row = document.querySelector<HTMLElement>('.queue-tabs [role="tablist"]');
  const tab = row?.querySelector<HTMLElement>('[aria-selected="true"]');
  if (!row || !tab) return;
  // A tab at 500 in a row at 100, with widths of 80 and 400, gives 500 - 100 - 160 = 240, which
  // leaves 160 pixels on both sides. The subtraction needs both elements to have the same offset
  // parent. Near the ends, the browser limits the value to the scrollable range.
  const left = tab.offsetLeft - row.offsetLeft - (row.clientWidth - tab.offsetWidth) / 2;
  row.scrollTo({ left, behavior: 'smooth' });
}

// The agents' log. Shown next to the live browser and on the tab with the terminal logs.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { LogLevel } from '../../shared/shared.ts';
import { logo, platformBrand, region, timeOfDay } from '../kit/kit.ts';
import { agentName } from './agent-name.ts';
import { browserTabActive, setBrowserAiActive } from './browser-view.ts';
import { state } from './state.ts';
import './log.css';

/**
 * Collects the agents' log lines and draws them in two feeds. Lines arrive one by one through
 * `appendLog` or together as a history, and `keep` adds each to both feeds, whichever is visible.
 * Only the visible feed is drawn then. Since each feed has its own array, clearing one leaves the
 * other as it is.
 */
interface Line {
  key: number;
  level: LogLevel;
  msg: string;
  agentId: string | undefined;
  ts: number;
}

export type Feed = 'browser-log-feed' | 'log-container';

/** Older lines are removed. */
const MAX_LINES = 1000;
const feeds: Record<Feed, Line[]> = { 'browser-log-feed': [], 'log-container': [] };
/**
 * Never reset, so keys stay unique even after a feed was cleared. Times would not do, as two lines
 * can share one.
 */
let count = 0;

export function startLog(): void {
  tarvo.onLog(({ level, msg, agentId, ts }) => appendLog(level, msg, agentId, ts));
  tarvo.onLogHistory((entries) => {
    for (const lines of Object.values(feeds)) lines.length = 0; // some lines have already arrived as events
    // Uses `keep` instead of `appendLog`, so that the feed is drawn once and old entries do not
    // mark the browser as used by an agent.
    for (const { level, msg, agentId, ts } of entries) keep(level, msg, agentId, ts);
    drawFeeds();
  });
}

export function appendLog(level: LogLevel, msg: string, agentId?: string, ts?: number): void {
  keep(level, msg, agentId, ts);
  drawFeeds();
  if (agentId) setBrowserAiActive(true);
}

export function clearFeed(feed: Feed): void {
  feeds[feed].length = 0;
  logFeed.draw(feed);
}

/** Consecutive lines of an agent are grouped under its name. */
export const logFeed = region((feed: Feed) => {
  // A line without an agent ends a group, so the name is repeated if the same agent continues
  // after it.
  const lines = feeds[feed];
  return html`<div id=${feed} class="log-feed" role="log" aria-live="off" aria-label="Log" tabindex="0"><div>
    ${lines.length === 0 ? html`<p class="faint">What your agents read, weigh and do shows here.</p>` : nothing}
    ${repeat(
      lines,
      ({ key }) => key,
      (line, index) => html`
        ${line.agentId && line.agentId !== lines[index - 1]?.agentId ? agentChip(line.agentId) : nothing}
        <p class="log-line ${line.level} ${line.agentId ? 'of-agent' : ''}"><time>${timeOfDay(line.ts)}</time> ${line.msg}</p>`,
    )}
  </div></div>`;
});

function keep(level: LogLevel, msg: string, agentId?: string, ts = Date.now()): void {
  const line = { key: ++count, level, msg, agentId, ts };
  for (const lines of Object.values(feeds)) {
    lines.push(line);
    // One removal is enough, as one line is added at a time: 1001 lines become 1000.
    if (lines.length > MAX_LINES) lines.shift();
  }
}

/** Draws the visible log, and scrolls to its newest line. */
function drawFeeds(): void {
  const feed = browserTabActive() ? 'browser-log-feed' : 'log-container';
  logFeed.draw(feed);
  document.getElementById(feed)?.scrollTo(0, 0);
}

/**
 * An agent that is not in the map is shown by its id, without a logo.
 */
function agentChip(agentId: string) {
  const agent = state.agentsMap.get(agentId);
  const name = agent ? agentName(agent) : agentId;
  return html`<p class="log-agent">
    ${agent ? logo(platformBrand(agent.platform)) : nothing}<span class="cut" data-tip=${name}>${name}</span>
  </p>`;
}

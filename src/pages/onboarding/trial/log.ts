// The agent's log during the trial.

import { html, nothing } from 'lit-html';
import type { LogEntry } from '../../../shared/shared.ts';
import { region, timeOfDay } from '../../kit/kit.ts';
import { editor } from '../editor.ts';
import { currentAttempt } from './attempt.ts';

const MAX_LINES = 200;
/** Next to a draft, only the last lines are shown. */
const AT_REST = 3;

let lines: LogEntry[] = [];

export function startTrialLog(): void {
  tarvo.onLog((entry) => {
    // Entries without an agentId are let through; those of another agent are dropped, as is
    // everything before an attempt exists.
    if (!currentAttempt() || (entry.agentId && entry.agentId !== editor.agent.agentId)) return;
    // slice(-199) keeps the newest 199 lines, and the new entry makes 200.
    lines = [...lines.slice(1 - MAX_LINES), entry];
    trialLog.draw();
  });
}

/**
 * While working, slice(0) shows every stored line; at rest, slice(-3) shows the last three. With
 * no lines and no work the section disappears.
 */
export const trialLog = region((isWorking: boolean) =>
  lines.length === 0 && !isWorking
    ? nothing
    : html`<section class="thoughts ${isWorking ? 'working' : ''}">
    <h3>Chain of thought</h3>
    <div id="trial-log" role="log" tabindex="0" aria-label="Chain of thought"><div>
      ${lines
        .slice(isWorking ? 0 : -AT_REST)
        .map(({ level, msg, ts }) => html`<p class=${level}><time>${timeOfDay(ts)}</time> ${msg}</p>`)}
    </div></div>
  </section>`,
);

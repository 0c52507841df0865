// The column next to the week: whose events are visible and in which colour, and what each agent does next.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { answerTo, type CatalogItem, type LiveAgent, platformLabel } from '../../../shared/shared.ts';
import {
  closeMenu,
  localFormat,
  logo,
  menuButton,
  platformBrand,
  recurringSummary,
  region,
} from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import { openScheduleEditor, summaryParts } from '../automation/automation.ts';
import { patchAgent, state } from '../state.ts';
import { isPaused } from './band-rules.ts';
import { shownItems } from './bands.ts';
import { agentColor, DARK, LIGHT, NAMES } from './colors.ts';
import { showCalendarToast } from './toasts.ts';
import { calendarChanged, filtered, view, writesEmails } from './view.ts';
import './rail.css';

const nextRunLabel = localFormat({
  weekday: 'short',
  hour: 'numeric',
  minute: '2-digit',
});

export const rail = region(
  () => html`<h3>Agents</h3>
    <ul id="cal-filter-list" class="cal-agents">${repeat(filtered(), ({ id }) => id, agentRow)}</ul>
    ${shownItems().length > 0 ? html`<h3>Next runs</h3>` : nothing}
    <ul class="next-runs">${repeat(shownItems(), ({ agentId }) => agentId, nextRuns)}</ul>`,
);

function agentRow(agent: LiveAgent) {
  const { id, platform } = agent;
  const name = writesEmails(agent) ? 'Emails' : agentName(agent);
  const toggle = () => {
    // `delete` returns false if the agent was not hidden, and only then is it added, so each
    // change of the checkbox switches between the two states.
    if (!view.hidden.delete(id)) view.hidden.add(id);
    calendarChanged();
  };
  return html`<li style="--agent:${agentColor(agent)}" data-tip="${name} · ${platformLabel(platform)}">
    <input type="checkbox" id="cal-agent-${id}" data-agent-id=${id} .checked=${!view.hidden.has(id)} @change=${toggle} />
    ${menuButton(`color-${id}`, {
      content: nothing,
      label: `Change color of ${name}`,
      look: 'color-dot',
      fromLeft: true,
      head: palette(agent),
      items: () => [],
    })}
    <label for="cal-agent-${id}">${logo(platformBrand(platform))}<span class="cut">${name}</span></label>
  </li>`;
}

/**
 * Both rows take their names from `NAMES` by index, so `DARK`, `LIGHT` and `NAMES` have to keep
 * the same order.
 */
function palette(agent: LiveAgent) {
  const row = (label: string, colors: string[]) => html`<p class="palette">
    <span>${label}</span>${colors.map(
      (color, index) => html`<button
        type="button"
        role="menuitem"
        class="color-dot"
        style="--agent:${color}"
        aria-label="${label} ${NAMES[index]}"
        data-tip=${color}
        aria-current=${color === agentColor(agent)}
        @click=${() => paint(agent, color)}
      ></button>`,
    )}
  </p>`;
  return html`${row('Dark', DARK)} ${row('Light', LIGHT)}`;
}

/** Shows the new colour before it is saved. */
async function paint({ id }: LiveAgent, calendarColor: string): Promise<void> {
  closeMenu();
  // The state has to change before the redraw, since the rows are drawn from the agents in it.
  patchAgent(id, { calendarColor });
  calendarChanged();
  const answer = await answerTo(tarvo.applyAgentPatch({ agentId: id, patch: { calendarColor } }));
  if (!answer.ok) showCalendarToast(answer.error || 'Could not save this color.');
}

function nextRuns(item: CatalogItem) {
  const { agentId, agentName, recurring, temporary } = item;
  const agent = state.agentsMap.get(agentId);
  // The catalog and the agents are separate data, so an item can name an agent that the state does
  // not hold. It gets no row.
  if (!agent) return nothing;
  // Windows without a next time are ignored. If `recurring` is set, it alone is described, even
  // when there are windows as well.
  const windows = temporary.filter(({ nextRunAt }) => nextRunAt);
  const plan = recurring
    ? recurringSummary(recurring, agent)
    : windows.length > 0
      ? 'One-time runs only'
      : 'Not scheduled';
  return html`<li style="--agent:${agentColor(agent)}"><button data-tip="Edit this schedule" @click=${() => openScheduleEditor(agent)}>
    <b>${agentName || 'Agent'}</b>
    <span>${summaryParts(plan)}</span>
    <small>${nextRun(item, windows)}</small>
  </button></li>`;
}

/** The agent's next run by its rule, or else in a one-time window. Paused schedules are ignored. */
function nextRun(item: CatalogItem, windows: CatalogItem['temporary']): string {
  const { recurring } = item;
  const isResting = recurring?.type === 'recurring' && isPaused({ item, rule: recurring });
  // A disabled window gives an empty list, which disappears in `flatMap`. With the times 300
  // (disabled), 500 and 400, the list is [500, 400] and `once` becomes 400. Without an enabled
  // window it is undefined.
  const [once] = windows
    .flatMap(({ enabled, nextRunAt }) => (enabled && nextRunAt) || [])
    .sort((a, b) => a - b);
  // The rule takes precedence even over an earlier window: with a rule at 500 and a window at 400,
  // the result is 500. A window is used only if the rule is paused or has no next time.
  const next = (!isResting && recurring?.nextRunAt) || once;
  // If there are windows at this point, all of them are disabled, since an enabled one would have
  // set `once`. They count as paused, while an agent with neither a paused rule nor windows gets
  // an empty text.
  if (!next) return isResting || windows.length > 0 ? 'Paused' : '';
  return state.sessionPaused ? 'Next: when you resume automatic runs' : `Next: ${nextRunLabel(next)}`;
}

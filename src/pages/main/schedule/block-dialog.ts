// The dialog in which the user turns selected hours into runs of an agent, every week or once.

import { html, nothing } from 'lit-html';
import { HOUR, type LiveAgent, MINUTE } from '../../../shared/shared.ts';
import { confirmDialog, momentLabel, type Overlay, openModal, recurringSummary } from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import { frequenciesOf, isDaily, temporaryPlan } from '../automation/automation.ts';
import { state } from '../state.ts';
import { chooseBlock } from './block-mark.ts';
import { currentRule, saveRule, saveWindow } from './block-saving.ts';
import { DAY_NAMES, dayOf, minuteOf, momentOn, weekdayOf } from './days.ts';
import { refreshCalendar } from './feed.ts';
import { ofRun } from './moves.ts';
import { repeatsFrom } from './repeats.ts';
import { showCalendarToast } from './toasts.ts';
import { shownAgents } from './view.ts';
import './block-dialog.css';

const DAY_MINUTES = 24 * 60;

/** Without an end, two hours are suggested. */
export function openBlockDialog({ from, until = from + 2 * HOUR }: { from: number; until?: number }): void {
  const day = dayOf(from);
  const agents = shownAgents();
  const repeats = repeatsFrom(weekdayOf(day));
  const chosen = {
    agentId: agents[0]?.id ?? '',
    start: clockOf(from),
    end: clockOf(until),
    minutes: Number(frequenciesOf(agents[0])[0][0]),
    repeat: 0,
  };
  let isSaving = false;
  let refusal = '';

  /** If the end is before the start, it is on the next day. */
  const span = (): [start: number, end: number] => {
    const [start, end] = [chosen.start, chosen.end].map((clock) => clock.split(':').map(Number));
    const isNextDay = chosen.end <= chosen.start;
    return [momentOn(day, ...start), momentOn(isNextDay ? day + 1 : day, ...end)];
  };
  const agent = () => state.agentsMap.get(chosen.agentId);
  /**
   * The length of the block. A weekly block uses clock times. A single one can be an hour longer or shorter
   * when the clocks change.
   */
  const length = () => {
    const [start, end] = span();
    if (repeat().days.length === 0) return end - start;
    return ((minuteOf(end) - minuteOf(start) + DAY_MINUTES) % DAY_MINUTES || DAY_MINUTES) * MINUTE;
  };
  const options = () => frequenciesOf(agent()).map(([value, label]) => ({ minutes: Number(value), label }));
  const fits = (minutes: number) => isDaily(agent()) || minutes * MINUTE <= length();
  const choose = (event: Event) => {
    const { name, value } = event.target as HTMLInputElement;
    Object.assign(chosen, { [name]: typeof chosen[name as 'repeat'] === 'number' ? Number(value) : value });
    const isOffered = options().some(({ minutes }) => minutes === chosen.minutes);
    if (!isOffered || !fits(chosen.minutes)) chosen.minutes = options()[0].minutes;
    refusal = '';
    modal.draw();
  };
  const repeat = () => repeats[chosen.repeat];
  const replaced = () => (repeat().days.length > 0 ? currentRule(agent()) : null);

  async function save(): Promise<void> {
    const by = agent();
    if (!by || isSaving) return;
    const [start, end] = span();
    const { days, when: on } = repeat();
    const when = `${on} ${momentLabel(start)}–${momentLabel(end)}`;
    const question = `Replace ${by.personaName || 'this agent'}'s current schedule with ${when}?`;
    isSaving = true;
    modal.draw();
    if (replaced() && !(await confirmDialog(question, { yes: 'Replace schedule', careful: true }))) {
      isSaving = false;
      return modal.draw();
    }
    const { minutes: frequencyMinutes, start: startTime, end: endTime } = chosen;
    const answer =
      days.length > 0
        ? await saveRule(by, { daysOfWeek: days, startTime, endTime, frequencyMinutes })
        : await saveWindow(by, { startsAt: start, endsAt: end, frequencyMinutes });
    isSaving = false;
    if (!answer.ok) {
      refusal = answer.error || 'Could not save this schedule';
      return modal.draw();
    }
    modal.close();
    await refreshCalendar();
    showCalendarToast(ofRun(by, `runs ${when}`), answer.undo);
  }

  const body = () => {
    const { count } = temporaryPlan(0, length(), chosen.minutes);
    const rule = replaced();
    return html`<div class="block-form" @input=${choose}>
      <label class="field"><span>Agent</span><select class="select" name="agentId" ?disabled=${agents.length === 0}>
        ${
          agents.length > 0
            ? agents.map((agent) => html`<option value=${agent.id}>${agentName(agent)}</option>`)
            : html`<option>No agents available</option>`
        }
      </select></label>
      <div class="columns">
        <label class="field"><span>From</span><input class="input" type="time" name="start" required .value=${clockOf(from)} /></label>
        <label class="field"><span>Until</span><input class="input" type="time" name="end" required .value=${clockOf(until)} /></label>
      </div>
      <label class="field"><span>How often</span><select class="select" name="minutes">
        ${options().map(
          ({ minutes, label }) =>
            html`<option value=${minutes} ?disabled=${!fits(minutes)} .selected=${minutes === chosen.minutes}>${label}</option>`,
        )}
      </select></label>
      <div class="repeats" role="radiogroup" aria-label="Repeat">
        ${repeats.map(
          ({ label }, index) =>
            html`<label class="check"><input class="radio" type="radio" name="repeat" value=${index} .checked=${index === chosen.repeat} />${label}</label>`,
        )}
      </div>
      <p class="well" role="status">${count} ${count === 1 ? 'run' : 'runs'} per ${repeat().per}</p>
      ${rule ? html`<p class="banner waiting"><span>Replaces: ${recurringSummary(rule, agent() as LiveAgent)}</span></p>` : nothing}
    </div>`;
  };

  const modal: Overlay = openModal({
    id: 'block-modal',
    title: () => `${DAY_NAMES[weekdayOf(day)]} · ${span().map(momentLabel).join(' – ')}`,
    size: 'narrow',
    body,
    actions: () => html`
      ${refusal ? html`<p class="error" role="alert">${refusal}</p>` : nothing}
      <button class="button" @click=${() => modal.close()}>Cancel</button>
      <button class="button primary" ?disabled=${isSaving || !agent() || !chosen.start || !chosen.end} aria-busy=${isSaving} @click=${save}>${
        isSaving ? 'Saving…' : replaced() ? 'Replace schedule' : 'Schedule'
      }</button>`,
    onClose: () => chooseBlock(null),
  });
}

const clockOf = (at: number) => {
  const date = new Date(at);
  return [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
};

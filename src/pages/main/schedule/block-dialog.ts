// A block of hours becomes runs of an agent: every week, or once.

import { html, nothing } from 'lit-html';
import { type AnswerOf, answerTo, type LiveAgent } from '../../../shared/shared.ts';
import { confirmDialog, momentLabel, type Overlay, openModal, recurringSummary } from '../../kit/kit.ts';
import { FREQUENCIES, temporaryPlan } from '../automation/automation.ts';
import { state } from '../state.ts';
import { chooseBlock } from './block-mark.ts';
import { dayOf, momentOn, weekdayOf } from './days.ts';
import { calRefreshAll } from './feed.ts';
import { showCalendarToast } from './toasts.ts';
import { shownAgents, view } from './view.ts';
import './block-dialog.css';

const HOUR = 3_600_000;
const MINUTE = 60_000;
const DAY_NAMES = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

type Repeat = 'weekly' | 'weekdays' | 'daily' | 'once';

/** Without an end it begins with two hours, which the user can change. */
export function openBlockDialog({ from, until = from + 2 * HOUR }: { from: number; until?: number }): void {
  const day = dayOf(from);
  const weekday = weekdayOf(day);
  const weekdayName = DAY_NAMES[weekday];
  const agents = shownAgents();
  const isWeekend = weekday === 0 || weekday === 6;
  const days: Record<Repeat, number[]> = {
    weekly: [weekday],
    weekdays: isWeekend ? [0, 6] : [1, 2, 3, 4, 5],
    daily: [0, 1, 2, 3, 4, 5, 6],
    once: [],
  };
  const repeats: [Repeat, string][] = [
    ['weekly', `Every week on ${weekdayName}`],
    ['weekdays', isWeekend ? 'Every weekend' : 'Every weekday, Monday to Friday'],
    ['daily', 'Every day'],
    ['once', 'Just this week'],
  ];
  const chosen = {
    agentId: agents[0]?.id ?? '',
    start: clockOf(from),
    end: clockOf(until),
    minutes: 20,
    repeat: 'weekly' as Repeat,
  };
  let isSaving = false;
  let refusal = '';

  /** Both ends on this day; an end before the start lies on the next. */
  const span = (): [start: number, end: number] => {
    const [start, end] = [chosen.start, chosen.end].map((clock) => clock.split(':').map(Number));
    const isNextDay = chosen.end <= chosen.start;
    return [momentOn(day, ...start), momentOn(isNextDay ? day + 1 : day, ...end)];
  };
  const agent = () => state.agentsMap.get(chosen.agentId);
  const fits = (minutes: number) => {
    const [start, end] = span();
    return minutes <= (end - start) / MINUTE;
  };
  const choose = (event: Event) => {
    const { name, value } = event.target as HTMLInputElement;
    Object.assign(chosen, { [name]: name === 'minutes' ? Number(value) : value });
    if (!fits(chosen.minutes)) chosen.minutes = Number(FREQUENCIES[0][0]);
    refusal = '';
    modal.draw();
  };
  const replaced = () => (chosen.repeat === 'once' ? null : currentRule(agent()));

  async function save(): Promise<void> {
    const by = agent();
    if (!by || isSaving) return;
    const [start, end] = span();
    const when = `${chosen.repeat === 'weekly' ? weekdayName : labelOf(chosen.repeat)} ${momentLabel(start)}–${momentLabel(end)}`;
    const question = `Replace ${by.personaName || 'this agent'}'s current schedule with ${when}?`;
    if (replaced() && !(await confirmDialog(question, { yes: 'Replace schedule' }))) return;
    isSaving = true;
    modal.draw();
    const { minutes: frequencyMinutes } = chosen;
    const answer =
      chosen.repeat === 'once'
        ? await saveWindow(by, { startsAt: start, endsAt: end, frequencyMinutes })
        : await saveRule(by, {
            ...{ daysOfWeek: days[chosen.repeat], frequencyMinutes },
            ...{ startTime: chosen.start, endTime: chosen.end },
          });
    isSaving = false;
    if (!answer.ok) {
      refusal = answer.error || 'Could not save this schedule';
      return modal.draw();
    }
    modal.close();
    await calRefreshAll();
    showCalendarToast(`${by.personaName || 'Agent'} runs ${when}.`, answer.undo);
  }

  const labelOf = (repeat: Repeat) =>
    ({
      weekly: weekdayName,
      weekdays: isWeekend ? 'weekends' : 'weekdays',
      daily: 'daily',
      once: weekdayName,
    })[repeat];

  const body = () => {
    const [start, end] = span();
    const { count } = temporaryPlan(start, end, chosen.minutes);
    const per = chosen.repeat === 'once' ? 'window' : chosen.repeat === 'weekly' ? weekdayName : 'day';
    const rule = replaced();
    return html`<div class="block-form" @input=${choose}>
      <label class="field"><span>Agent</span><select class="select" name="agentId" ?disabled=${agents.length === 0}>
        ${
          agents.length > 0
            ? agents.map(
                ({ id, personaName }) => html`<option value=${id}>${personaName || 'Agent'}</option>`,
              )
            : html`<option>No agents available</option>`
        }
      </select></label>
      <div class="columns">
        <label class="field"><span>From</span><input class="input" type="time" name="start" required .value=${clockOf(from)} /></label>
        <label class="field"><span>Until</span><input class="input" type="time" name="end" required .value=${clockOf(until)} /></label>
      </div>
      <label class="field"><span>How often</span><select class="select" name="minutes">
        ${FREQUENCIES.map(
          ([value, label]) =>
            html`<option value=${value} ?disabled=${!fits(Number(value))} .selected=${Number(value) === chosen.minutes}>${label}</option>`,
        )}
      </select></label>
      <div class="repeats" role="radiogroup" aria-label="Repeat">
        ${repeats.map(
          ([value, label]) =>
            html`<label class="check"><input class="radio" type="radio" name="repeat" value=${value} .checked=${value === chosen.repeat} />${label}</label>`,
        )}
      </div>
      <p class="well" role="status">${count} ${count === 1 ? 'run' : 'runs'} per ${per}</p>
      ${rule ? html`<p class="banner waiting"><span>Replaces: ${recurringSummary(rule, agent() as LiveAgent)}</span></p>` : nothing}
      ${refusal ? html`<p class="banner bad" role="alert"><span>${refusal}</span></p>` : nothing}
    </div>`;
  };

  const modal: Overlay = openModal({
    id: 'block-modal',
    title: () => `${weekdayName} · ${span().map(momentLabel).join(' – ')}`,
    size: 'narrow',
    body,
    actions: () => html`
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

/** The catalogue is read anew with every change; an agent that runs continuously has a rule there as well. */
function currentRule(agent: LiveAgent | undefined) {
  if (!agent) return null;
  return scheduleOf(agent.id)?.recurring ?? agent.automationSchedule ?? null;
}

const scheduleOf = (agentId: string) => view.catalog?.items.find((item) => item.agentId === agentId);

type Saved = { ok: true; undo(): unknown } | { ok: false; error?: string };
type Input<Method extends 'saveRecurringAutomation' | 'saveTemporaryAutomation'> = Parameters<
  (typeof tarvo)[Method]
>[0]['schedule'];

async function saveWindow(
  { id: agentId }: LiveAgent,
  schedule: Input<'saveTemporaryAutomation'>,
): Promise<Saved> {
  const answer = await answerTo(
    tarvo.saveTemporaryAutomation({ agentId, schedule: { ...schedule, enabled: true } }),
  );
  return answer.ok ? { ok: true, undo: () => cancel(agentId, answer.schedule) } : answer;
}

/** It takes the place of the agent's one rule, or of its steady cadence. */
async function saveRule(agent: LiveAgent, schedule: Input<'saveRecurringAutomation'>): Promise<Saved> {
  const { id: agentId } = agent;
  const before = currentRule(agent);
  const wasOn = scheduleOf(agentId)?.schedulerOn ?? agent.schedulerOn;
  const expectedRevision = before?.type === 'recurring' ? before.revision : undefined;
  const answer = await answerTo(
    tarvo.saveRecurringAutomation({ agentId, schedule: { ...schedule, enabled: true }, expectedRevision }),
  );
  if (!answer.ok) return answer;
  const undo = async () => {
    if (before?.type === 'recurring') {
      const { frequencyMinutes, daysOfWeek, startTime, endTime, enabled } = before;
      const rule = { frequencyMinutes, daysOfWeek, startTime, endTime, enabled };
      const { revision } = answer.schedule;
      await say(tarvo.saveRecurringAutomation({ agentId, schedule: rule, expectedRevision: revision }));
      if (!wasOn) await say(tarvo.stopScheduler(agentId));
    } else {
      await cancel(agentId, answer.schedule);
      if (wasOn) await say(tarvo.startScheduler(agentId));
    }
    await calRefreshAll();
  };
  return { ok: true, undo };
}

async function cancel(agentId: string, { id, revision }: { id: string; revision: number }): Promise<void> {
  const change = { agentId, scheduleId: id, action: 'cancel' as const, expectedRevision: revision };
  await say(tarvo.mutateAutomationSchedule(change));
  await calRefreshAll();
}

async function say(request: Promise<AnswerOf<'stop-scheduler'>>): Promise<void> {
  const answer = await answerTo(request);
  if (!answer.ok) showCalendarToast(answer.error || 'Could not undo this.');
}

// The last step: how often the agent runs, what it does in a run, and saving it.

import { html, nothing } from 'lit-html';
import { answerTo, platformFacts } from '../../../shared/shared.ts';
import { alertDialog, choiceCards, DAYS, icon, scheduleLabel, workButton } from '../../kit/kit.ts';
import { change, editor } from '../editor.ts';
import { completeOnboardingSafely } from '../saving.ts';
import { trialFlags } from '../trial/attempt.ts';
import { consentStrip, ensureRiskConsentAccepted, prepareRiskConsent } from './consent.ts';
import {
  cadencesOf,
  presentChoice,
  type ScheduleChoice,
  scheduleSettings,
  scheduleTexts,
} from './schedule.ts';

/**
 * Undefined until the user picks something; until then, chosen() derives the schedule from the
 * agent.
 */
let choice: ScheduleChoice | undefined;
/** The kind of agent for which the schedule was chosen. */
let madeFor: string | undefined;
let problem = '';
let draw = () => {};

export function startFinish(redraw: () => void): void {
  draw = redraw;
}

/** Called when the schedule becomes visible. */
export function enterFinish(): void {
  // The kinds offer different intervals: '168' exists only for 'reddit-post', and '0.33' only for
  // the others. A choice made for one kind could therefore have no card in another, so it is
  // dropped when the kind changes.
  if (madeFor !== editor.agent.platform) choice = undefined;
  madeFor = editor.agent.platform;
  prepareRiskConsent(draw);
}

export const scheduleQuestion = (): string => scheduleTexts(editor.agent).question;

export const launchButton = (label = 'Save agent') =>
  workButton({
    id: 'btn-launch',
    label,
    waiting: 'Saving…',
    look: 'primary',
    run: finishOnboardingAndLaunch,
  });

const chosen = () => choice ?? presentChoice(editor.agent);

/**
 * Merges one changed part into the whole current choice. If a draft shows '24' at 09:00 and the
 * user sets 10:30, the result is '24' at 10:30, and the cadence is from then on an explicit
 * choice.
 */
function choose(part: Partial<ScheduleChoice>): void {
  choice = { ...chosen(), ...part };
  draw();
}

/**
 * An agent that was paused only for editing counts as running, so that keeping its schedule starts
 * it again afterwards.
 */
const isOn = ({ schedulerOn, pausedForEditing }: typeof editor.agent) =>
  schedulerOn === true || pausedForEditing === true;

export function scheduleChoice() {
  const { agent } = editor;
  const { cadence, time, day } = chosen();
  const { manual, review, auto } = scheduleTexts(agent);
  const kept = {
    value: 'kept',
    name: 'As before',
    text: isOn(agent) ? scheduleLabel(agent) : 'Manual runs',
  };
  const cards = cadencesOf(agent).map(([value, name]) => ({ value: value as string, name }));
  return html`<div class="question" data-setting="schedule">
      ${choiceCards({
        name: 'sched-freq',
        label: 'When your agent runs',
        chosen: cadence,
        cards: agent.onboardingComplete ? [kept, ...cards] : cards,
        choose: (value) => choose({ cadence: value as ScheduleChoice['cadence'] }),
      })}
      ${cadence === '24' || cadence === '168' ? timePicker(time) : nothing}
      ${cadence === '168' ? dayPicker(day) : nothing}
      ${cadence === 'manual' ? html`<p class="hint" id="sched-manual-note">${manual}</p>` : nothing}
    </div>
    ${review ? html`<p class="banner" id="review-only-note"><span>${review}</span></p>` : nothing}
    ${auto ? modes(auto) : nothing} ${consentStrip()}
    ${problem ? html`<p class="remark bad" id="launch-error" role="alert">${icon('warn')} ${problem}</p>` : nothing}`;
}

/**
 * Clearing the field stores an empty time, which scheduleSettings replaces with 09:00 when it
 * needs a daily time.
 */
const timePicker = (time: string) => html`<p class="time-picker" id="daily-time-picker">
  <label for="daily-run-time">What time should it run? <span class="faint">(your local time)</span></label>
  <input
    class="input"
    type="time"
    id="daily-run-time"
    .value=${time}
    @change=${({ target }: Event) => choose({ time: (target as HTMLInputElement).value })}
  />
</p>`;

/**
 * The week starts on Monday, but the values keep Sunday as 0. The select yields text, so it is
 * converted to a number, which the strict comparison below and the stored daysOfWeek need.
 */
const dayPicker = (day: number) => html`<p class="time-picker" id="weekly-day-picker">
  <label for="weekly-run-day">Which day?</label>
  <select class="select" id="weekly-run-day" @change=${({ target }: Event) => choose({ day: Number((target as HTMLSelectElement).value) })}>
    ${[1, 2, 3, 4, 5, 6, 0].map((one) => html`<option value=${one} .selected=${one === day}>${DAYS[one]}</option>`)}
  </select>
</p>`;

/** Unless the user has chosen a mode, an agent asks first until they have approved one of its texts. */
const modeOf = ({ approvalMode }: typeof editor.agent) =>
  approvalMode || (trialFlags().trialSkipped ? 'manual' : 'auto');

/**
 * Shows the mode that modeOf falls back to, even if none is stored yet. A click goes through
 * change(), which marks the mode as touched, so that takeSkill keeps it when the kind of agent
 * changes.
 */
const modes = (auto: string) => html`<div class="question approval-mode-section" data-setting="approvalMode">
  <p class="label">What each run does</p>
  <p class="hint">The schedule above decides when it runs. This decides what it does.</p>
  ${choiceCards({
    name: 'approval-mode',
    label: 'What each run does',
    chosen: modeOf(editor.agent),
    cards: [
      { value: 'auto', name: auto },
      { value: 'manual', name: 'Save it as a draft for me to review' },
    ],
    choose: (mode) => change({ approvalMode: mode as 'auto' | 'manual' }),
  })}
</div>`;

async function finishOnboardingAndLaunch(): Promise<void> {
  problem = '';
  // Comes before any change to the agent, so a refused or failed consent leaves its settings as
  // they were.
  if (!(await ensureRiskConsentAccepted())) return;
  const { agent } = editor;
  const { agentId, platform } = agent;
  // Read before the new settings are assigned, since these overwrite schedulerOn.
  const wasOn = isOn(agent);
  const isNew = !agent.onboardingComplete;
  // Also taken before the agent changes: without an explicit pick, chosen() is computed from the
  // agent's own fields, and could give another answer later.
  const { cadence } = chosen();
  // For 'kept' there is nothing to assign. For '5', the agent gets an interval of 5 hours, is
  // switched on and loses its planned next run.
  Object.assign(agent, scheduleSettings(agent, chosen()));
  // Stores the default that was on display. A new agent without a chosen mode gets 'manual' if the
  // trial was skipped, and 'auto' otherwise.
  if (isNew) agent.approvalMode = modeOf(agent);
  const answer = await answerTo(completeOnboardingSafely(isNew ? trialFlags() : {}));
  if (!answer.ok) {
    problem = answer.error || 'The agent could not be saved. Try again.';
    draw();
    return;
  }
  // A kept schedule follows the earlier state, and any other choice runs unless it is 'manual'.
  // For example, a finished agent paused for editing with 'kept' is started again, while one that
  // was off is stopped.
  const runs = cadence === 'kept' ? wasOn : cadence !== 'manual';
  const set = await answerTo(runs ? tarvo.startScheduler(agentId) : tarvo.stopScheduler(agentId));
  // The agent is already stored at this point, so a failure here is reported but does not end the
  // function: the dashboard opens once the dialog is closed.
  if (!set.ok) {
    const what = `Your agent is saved, but its schedule could not be ${runs ? 'started' : 'stopped'}`;
    await alertDialog(`${what}: ${set.error || 'Something went wrong.'}`);
  }
  // Opens the page where the user has something to do next: outreach for agents that send
  // messages, the actions for a 'reddit-post' agent whose trial was reviewed, and the general
  // dashboard for the others.
  if (platformFacts(platform)?.purpose === 'message') tarvo.openDashboardOutreach(agentId);
  else if (platform === 'reddit-post' && trialFlags().trialReviewCompleted)
    tarvo.openDashboardActions(agentId);
  else tarvo.openDashboard(agentId);
}

// The list of an agent's current schedules, each with its own buttons.

import { html, nothing, type TemplateResult } from 'lit-html';
import type { LiveAgent, TemporaryWindow } from '../../../shared/shared.ts';
import { confirmDialog, recurringSummary, windowSummary, workButton } from '../../kit/kit.ts';
import type { ScheduleAction, Schedules } from './requests.ts';
import { summaryParts } from './summary.ts';

export type Schedule = NonNullable<Schedules['recurring']> | TemporaryWindow;

/**
 * The keys are the possible values of a schedule's `type`, so a new type needs a title here.
 */
const TITLES = { continuous: 'Continuous', recurring: 'Recurring', temporary: 'One-time' };

export function scheduleList(options: {
  agent: LiveAgent;
  schedules: Schedules;
  edit(schedule: Schedule): void;
  change(schedule: Schedule, action: ScheduleAction): Promise<void>;
}): TemplateResult | typeof nothing {
  const { agent, schedules, edit, change } = options;
  // A missing recurring schedule becomes an empty array, which `flat` removes. Otherwise it comes
  // first, followed by the one-time windows in their given order.
  const all: Schedule[] = [schedules.recurring ?? [], schedules.temporary].flat();
  if (all.length === 0) return nothing;

  const row = (schedule: Schedule) => {
    // The same summary appears in the row and in the question before cancelling, so the user can
    // tell which schedule is meant.
    const summary =
      schedule.type === 'temporary' ? windowSummary(schedule) : recurringSummary(schedule, agent);
    // The button on the card pauses a rule by stopping the whole agent.
    const isPaused = !schedule.enabled || (schedule.type === 'recurring' && !schedules.schedulerOn);
    // A rule that is enabled itself still offers "Resume" while the agent's scheduler is off, but
    // a one-time window depends only on its own `enabled`. A continuous schedule can be paused and
    // cancelled here but has no "Edit" button. Cancelling waits for the answer, and calls `change`
    // only if it is yes.
    return html`<li class="well">
      <p><b>${TITLES[schedule.type]}</b> ${summaryParts(summary)}</p>
      ${
        schedule.type === 'continuous'
          ? nothing
          : html`<button type="button" class="button small" @click=${() => edit(schedule)}>Edit</button>`
      }
      ${workButton({
        label: isPaused ? 'Resume' : 'Pause',
        look: 'small',
        run: () => change(schedule, isPaused ? 'resume' : 'pause'),
      })}
      ${workButton({
        label: 'Cancel',
        look: 'small danger',
        run: async () => (await mayCancel(summary)) && change(schedule, 'cancel'),
      })}
    </li>`;
  };
  return html`<section aria-labelledby="automation-active">
    <h3 id="automation-active">Active automations</h3>
    <ul>${all.map(row)}</ul>
  </section>`;
}

/**
 * Gives the promise of the user's answer, so callers must await it: the promise itself is truthy
 * and would count as consent.
 */
const mayCancel = (summary: string) =>
  confirmDialog(`Cancel this automation schedule?\n${summary}`, {
    yes: 'Cancel schedule',
    no: 'Keep it',
    danger: true,
  });

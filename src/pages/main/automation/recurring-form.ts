// The form for runs on certain days, at a regular interval between two times of day.

import { html } from 'lit-html';
import type { AutomationSchedule, LiveAgent } from '../../../shared/shared.ts';
import { DAYS, dayLabel, frequencyLabel, timeLabel } from '../../kit/kit.ts';
import {
  frequenciesOf,
  isDaily,
  minutesField,
  minutesIn,
  minutesValues,
  selectField,
  type Values,
  valuesOf,
} from './fields.ts';
import type { ScheduleForm } from './form.ts';
import { valueOrThrow } from './requests.ts';

export function recurringForm(
  agent: Pick<LiveAgent, 'id' | 'platform' | 'postFreqHrs'>,
  rule?: AutomationSchedule,
): ScheduleForm {
  const { id: agentId, postFreqHrs } = agent;
  const presets = frequenciesOf(agent);
  // Converts hours to whole minutes: 0.5 becomes 30. A missing, zero or unreadable value counts as
  // one hour.
  const cadence = Math.round((Number(postFreqHrs) || 1) * 60);
  // The stored rule comes before the agent's own cadence, which only serves as the suggestion for
  // a new rule. A daily agent gets its first preset whatever the rule says, so `presets` must not
  // be empty.
  const initial: Values = {
    startTime: rule?.startTime ?? '02:00',
    endTime: rule?.endTime ?? '05:00',
    ...(isDaily(agent)
      ? { frequency: presets[0][0] }
      : minutesValues('frequency', rule?.frequencyMinutes ?? cadence, presets)),
  };
  // Days are stored as indexes into DAYS. Without a rule, all of them are selected.
  const initialDays = rule?.daysOfWeek ?? DAYS.map((_, day) => day);
  let values = initial;
  let days = initialDays;

  return {
    read(form) {
      values = valuesOf(form);
      // The days are collected separately, since several checkboxes share one name. With none
      // checked the list is empty, and the preview then asks for a day.
      days = [...form.querySelectorAll<HTMLInputElement>('[name="day"]:checked')].map(({ value }) =>
        Number(value),
      );
    },
    // Days and times are bound to the initial values on purpose: lit-html sets a property again
    // only when its bound value changes, so a redraw leaves the user's entries alone.
    fields: () => html`
      <fieldset class="field">
        <legend>Which days?</legend>
        <div class="days">${DAYS.map(
          (name, day) =>
            html`<label class="check"><input type="checkbox" name="day" value=${day} .checked=${initialDays.includes(day)} />${name}</label>`,
        )}</div>
      </fieldset>
      <div class="columns">
        <label class="field"><span>From</span><input class="input" type="time" name="startTime" .value=${initial.startTime} /></label>
        <label class="field"><span>Until</span><input class="input" type="time" name="endTime" .value=${initial.endTime} /></label>
      </div>
      ${
        isDaily(agent)
          ? selectField('How often?', 'frequency', presets, values)
          : minutesField({ label: 'How often?', name: 'frequency', presets, max: 1440, values, initial })
      }`,
    preview() {
      const { startTime, endTime } = values;
      const pace = minutesIn(values, 'frequency');
      // An empty time or a pace that is not a positive number, NaN included, makes the text ask
      // for completion. The title depends on the days alone.
      const isWhole = startTime && endTime && pace > 0;
      return {
        title: dayLabel(days) || 'Choose at least one day',
        text: isWhole
          ? `${timeLabel(startTime)}–${timeLabel(endTime)} · ${frequencyLabel(pace)}`
          : 'Complete the schedule',
        submit: 'Save schedule',
      };
    },
    save() {
      const { startTime, endTime } = values;
      const frequencyMinutes = minutesIn(values, 'frequency');
      // Revision 0 stands for a rule that does not exist yet. Saving also enables a paused rule. A
      // refusal rejects the returned promise with a message for the user.
      return valueOrThrow(
        tarvo.saveRecurringAutomation({
          agentId,
          schedule: { frequencyMinutes, daysOfWeek: days, startTime, endTime, enabled: true },
          expectedRevision: rule?.revision ?? 0,
        }),
      );
    },
  };
}

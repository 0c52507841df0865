// The form for runs at a regular interval within one period.

import { html } from 'lit-html';
import { type LiveAgent, MINUTE, type TemporaryWindow } from '../../../shared/shared.ts';
import {
  dateTimeLabel,
  datetimeInput,
  frequencyLabel,
  fromDatetimeInput,
  momentLabel,
} from '../../kit/kit.ts';
import {
  frequenciesOf,
  isDaily,
  minutesField,
  minutesIn,
  minutesValues,
  momentField,
  type Option,
  selectField,
  type Values,
  valuesOf,
} from './fields.ts';
import type { Preview, ScheduleForm } from './form.ts';
import { hasPassed, PASSED, temporaryPlan } from './plan.ts';
import { valueOrThrow } from './requests.ts';

/**
 * The first element of each option is the value that `scheduleIn` and `fields` compare with, so
 * 'now' here and 'duration' in ENDS must change together with those checks.
 */
const STARTS: Option[] = [
  ['now', 'Start now'],
  ['later', 'Choose a date and time'],
];
const ENDS: Option[] = [
  ['duration', 'Run for a duration'],
  ['at', 'Choose an end time'],
];
/**
 * The values are minutes written as strings. The initial duration '90' is one of them.
 */
const DURATIONS: Option[] = [
  ['30', '30 minutes'],
  ['60', '1 hour'],
  ['90', '90 minutes'],
  ['180', '3 hours'],
];

type Schedule = Pick<TemporaryWindow, 'startsAt' | 'endsAt' | 'frequencyMinutes'>;

/** For an existing window, it replaces the remaining runs. */
export function oneTimeForm(
  agent: Pick<LiveAgent, 'id' | 'platform'>,
  window?: TemporaryWindow,
): ScheduleForm {
  const presets = frequenciesOf(agent);
  const isOnce = isDaily(agent);
  // A new window is offered from 60 to 150 minutes ahead, which is the same 90 minutes as the
  // initial duration. An existing window opens with its stored times, so 'later' and 'at' are
  // selected. `initial` stays fixed while `values` is replaced on each read.
  const initial: Values = {
    start: window ? 'later' : 'now',
    startsAt: datetimeInput(window?.startsAt ?? Date.now() + 60 * MINUTE),
    end: window ? 'at' : 'duration',
    duration: '90',
    endsAt: datetimeInput(window?.endsAt ?? Date.now() + 150 * MINUTE),
    ...(isOnce
      ? { frequency: presets[0][0] }
      : minutesValues('frequency', window?.frequencyMinutes ?? 20, presets)),
  };
  // A daily agent keeps its only preset. Without this exception, its frequency could be compared
  // with the general list and replaced by a shorter interval.
  const fitting = (given: Values) => (isOnce ? given : withFittingFrequency(given));
  let values = fitting(initial);

  return {
    read(form) {
      // The frequency is adjusted while reading, so `fields`, `preview` and `save` all work with
      // the same corrected values.
      values = fitting(valuesOf(form));
    },
    fields: () => html`
      <div class="columns">
        ${selectField('When should it start?', 'start', STARTS, values)}
        ${momentField('Date and time', 'startsAt', initial, values.start === 'now')}
      </div>
      <div class="columns">
        ${selectField('How long?', 'end', ENDS, values)}
        ${momentField('End date and time', 'endsAt', initial, values.end === 'duration')}
        ${minutesField({
          label: 'Duration',
          name: 'duration',
          presets: DURATIONS,
          max: 7 * 1440,
          values,
          initial,
          isHidden: values.end === 'at',
        })}
      </div>
      ${
        isOnce
          ? selectField('How often?', 'frequency', presets, values)
          : minutesField({
              label: 'How often?',
              name: 'frequency',
              presets: fittingFrequencies(values),
              max: 1440,
              values,
              initial,
            })
      }`,
    // The schedule is calculated anew on each call, so with "Start now" the listed times move
    // along with the clock.
    preview: () => preview(scheduleIn(values), isOnce),
    async save() {
      // Calculated once, so that the check and the request use the same start time.
      const schedule = scheduleIn(values);
      // Only the last run counts here. A window that began 60 minutes ago, lasts 90 minutes and
      // runs every 20 has its last run at minute 80, so it can still be saved.
      if (hasPassed(schedule)) throw new Error(PASSED);
      // Without a window, the id and revision are undefined. With one, its revision lets the main
      // process refuse a change based on an outdated version. Saving also enables a window that
      // was paused.
      await valueOrThrow(
        tarvo.saveTemporaryAutomation({
          agentId: agent.id,
          schedule: { ...schedule, enabled: true },
          scheduleId: window?.id,
          expectedRevision: window?.revision,
        }),
      );
    },
  };
}

/** "Now" is the time of the call. */
function scheduleIn(values: Values): Schedule {
  const startsAt = values.start === 'now' ? Date.now() : fromDatetimeInput(values.startsAt);
  // A duration counts from the `startsAt` calculated above, not from a second reading of the
  // clock, so 90 minutes are exactly 90 * MINUTE.
  const endsAt =
    values.end === 'duration'
      ? startsAt + minutesIn(values, 'duration') * MINUTE
      : fromDatetimeInput(values.endsAt);
  return { startsAt, endsAt, frequencyMinutes: minutesIn(values, 'frequency') };
}

/** An interval longer than the window cannot be selected. */
function fittingFrequencies(values: Values): Option[] {
  const { startsAt, endsAt } = scheduleIn(values);
  // Rounded down like `windowMins` in `temporaryPlan`, so that both agree on what fits. While a
  // date is incomplete this is NaN, and the check for more than 0 below then leaves each interval
  // selectable.
  const minutes = Math.floor((endsAt - startsAt) / MINUTE);
  return frequenciesOf(undefined).map(([value, label]) => [
    value,
    label,
    minutes > 0 && Number(value) > minutes,
  ]);
}

/** If the selected interval no longer fits, the shortest one is selected instead. */
function withFittingFrequency(values: Values): Values {
  const options = fittingFrequencies(values);
  // Only a listed interval can be out. A frequency that matches none of the options is kept, and
  // `preview` reports it if it is too long.
  const isOut = options.some(([value, , disabled]) => disabled && value === values.frequency);
  // This takes the first option that fits, which is the shortest one only while `frequenciesOf`
  // lists them in ascending order. If none fits, the values stay as they are.
  const shortest = options.find(([, , disabled]) => !disabled);
  return isOut && shortest ? { ...values, frequency: shortest[0] } : values;
}

function preview({ startsAt, endsAt, frequencyMinutes }: Schedule, isOnce: boolean): Preview {
  const { reason, count, windowMins, times } = temporaryPlan(startsAt, endsAt, frequencyMinutes);
  if (reason === 'incomplete') {
    return {
      title: 'Complete the schedule',
      text: 'The runs will be listed here.',
      submit: 'Schedule run',
    };
  }
  // For a daily agent, a single run is the normal case, so it goes on to the ordinary text below
  // with a count of 1.
  if (reason === 'frequency-exceeds-window' && !isOnce) {
    return {
      title: 'That only fits one run',
      text: `Your window is ${windowMins} min but the frequency is ${frequencyLabel(frequencyMinutes)}. Shorten the frequency or lengthen the window.`,
      submit: 'Schedule run',
      isWrong: true,
    };
  }
  // The plan lists three times at most. A window of 90 minutes with a run every 20 has floor(90 /
  // 20) + 1 = 5 runs, so " +2 more" follows.
  const more = count > times.length ? ` +${count - times.length} more` : '';
  return {
    title: `${count} ${count === 1 ? 'run' : 'runs'}`,
    text: `${dateTimeLabel(startsAt)} · ${times.map(momentLabel).join(', ')}${more}`,
    submit: `Schedule ${count} ${count === 1 ? 'run' : 'runs'}`,
  };
}

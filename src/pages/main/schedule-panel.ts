// Asks when a draft shall go out, in place of its buttons.

import { html } from 'lit-html';
import { fromDatetimeInput, showSimpleToast } from '../kit/kit.ts';
import './schedule-panel.css';
import { MINUTE } from '../../shared/shared.ts';

export interface SchedulePanel {
  /** As the field has it: `datetimeInput` writes it, `pickedMoment` reads it. */
  at: string;
  hint: string;
  /** Of the button. */
  label: string;
  isBusy: boolean;
  pick(at: string): void;
  done(at: string): void;
  cancel(): void;
}

export function schedulePanel({ at, hint, label, isBusy, pick, done, cancel }: SchedulePanel) {
  /** What stands in the field, which is nothing while it makes no date. */
  const finish = ({ currentTarget }: Event) => {
    const panel = (currentTarget as HTMLElement).closest('.schedule-panel');
    done(panel?.querySelector('input')?.value ?? '');
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') cancel();
    else if (event.key === 'Enter' && event.target instanceof HTMLInputElement) finish(event);
    else return;
    event.preventDefault();
  };
  const typed = ({ target }: Event) => {
    const { value } = target as HTMLInputElement;
    // On the way from one date to the next there can be a 30th of February.
    if (value) pick(value);
  };
  return html`<div class="well schedule-panel" role="group" aria-label="Schedule" @keydown=${onKey}>
    <input
      class="input"
      type="datetime-local"
      aria-label="Date and time"
      .value=${at}
      @input=${typed}
    />
    <span class="buttons">
      <button class="button small quiet" @click=${cancel}>Cancel</button>
      <button class="button small primary" aria-busy=${isBusy} @click=${finish}>${label}</button>
    </span>
    <p>${hint}</p>
  </div>`;
}

export function nextMinute(at: number): number {
  return Math.ceil(at / MINUTE) * MINUTE;
}

/** Undefined, and told to the user, where it is none or has passed. The minute that runs is not over. */
export function pickedMoment(at: string): number | undefined {
  const moment = fromDatetimeInput(at);
  if (Number.isNaN(moment)) showSimpleToast('Pick a valid date and time.');
  else if (moment + MINUTE <= Date.now()) showSimpleToast('That time is in the past — pick a future time.');
  else return moment;
  return undefined;
}

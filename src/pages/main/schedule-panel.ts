// The panel that asks when a draft should be published. Replaces the draft's buttons.

import { html } from 'lit-html';
import { fromDatetimeInput, showSimpleToast } from '../kit/kit.ts';
import './schedule-panel.css';
import { MINUTE } from '../../shared/shared.ts';

export interface SchedulePanel {
  /** The time in the field's format: written by `datetimeInput`, read by `pickedMoment`. */
  at: string;
  hint: string;
  /** The label of the button. */
  label: string;
  isBusy: boolean;
  pick(at: string): void;
  done(at: string): void;
  cancel(): void;
}

export function schedulePanel({ at, hint, label, isBusy, pick, done, cancel }: SchedulePanel) {
  /** Reads the field itself, which is empty while the typed date is invalid. */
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
    // While the user is typing a date, it can be invalid for a moment, such as February 30.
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

/** Undefined when the time is invalid or in the past; the user is told. The current minute is allowed. */
export function pickedMoment(at: string): number | undefined {
  const moment = fromDatetimeInput(at);
  if (Number.isNaN(moment)) showSimpleToast('Pick a valid date and time.');
  else if (moment + MINUTE <= Date.now()) showSimpleToast('That time is in the past — pick a future time.');
  else return moment;
  return undefined;
}

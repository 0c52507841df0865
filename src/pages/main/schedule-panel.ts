// Asks when a draft should be published, in place of its buttons.

import { html } from 'lit-html';
import { fromDatetimeInput, showSimpleToast } from '../kit/kit.ts';
import './schedule-panel.css';
import { MINUTE } from '../../shared/shared.ts';

export interface SchedulePanel {
  /** The time as the field holds it: `datetimeInput` writes it, `pickedMoment` reads it. */
  at: string;
  hint: string;
  /** Label of the button. */
  label: string;
  isBusy: boolean;
  pick(at: string): void;
  done(at: string): void;
  cancel(): void;
}

export function schedulePanel({ at, hint, label, isBusy, pick, done, cancel }: SchedulePanel) {
  /** Reads the field itself: it is empty while the typed date is not valid. */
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
    // While a date is being typed, it may not exist for a moment, such as February 30.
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

/** Undefined when the time is not valid or has passed; the user is told. The present minute still counts. */
export function pickedMoment(at: string): number | undefined {
  const moment = fromDatetimeInput(at);
  if (Number.isNaN(moment)) showSimpleToast('Pick a valid date and time.');
  else if (moment + MINUTE <= Date.now()) showSimpleToast('That time is in the past — pick a future time.');
  else return moment;
  return undefined;
}

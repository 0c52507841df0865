// The calendar's toasts. Several can be visible at once, each with "Undo" if that is possible.

import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { IpcResult } from '../../../shared/shared.ts';
import { icon, isDone, toastPlace } from '../../kit/kit.ts';

const SHOWN_MS = 5000;
/** Toasts with "Undo" are visible longer, so that the user has time to react. */
const UNDO_MS = 10_000;

interface Toast {
  message: string;
  /** Undoes what the message reports. */
  undo?: () => unknown;
  /** The label of the button, if it is not "Undo". */
  label?: string;
  shownMs?: number;
}

let toasts: Toast[] = [];
let place: HTMLElement | undefined;

export function showCalendarToast(
  message: string,
  undo?: () => unknown,
  { label, shownMs = undo ? UNDO_MS : SHOWN_MS }: Pick<Toast, 'label' | 'shownMs'> = {},
): void {
  const toast = { message, undo, label };
  toasts = [...toasts, toast];
  draw();
  setTimeout(remove, shownMs, toast);
}

/** Runs one step of undoing something. */
export const isUndone = (request: Promise<IpcResult>) => isDone(request, 'Could not undo this.');

function remove(toast: Toast): void {
  toasts = toasts.filter((one) => one !== toast);
  draw();
}

function draw(): void {
  place ??= toastPlace('calendar-toasts');
  const takeBack = (toast: Toast) => {
    remove(toast);
    toast.undo?.();
  };
  render(
    repeat(
      toasts,
      (toast) => toast,
      (toast) => html`<div class="toast">
        <span>${toast.message}</span>
        ${toast.undo ? html`<button class="link" @click=${() => takeBack(toast)}>${toast.label ?? 'Undo'}</button>` : nothing}
        <button class="icon-button quiet small" aria-label="Close" @click=${() => remove(toast)}>${icon('close')}</button>
      </div>`,
    ),
    place,
  );
}

// Short notices at the bottom of the page that need no answer. They never cover each other.

import { html, nothing, render } from 'lit-html';

let stack: HTMLElement;

/**
 * Call this once for each page, before the first notice: screen readers only announce new text in an element that
 * they know.
 */
export function startToasts(): void {
  stack = document.createElement('div');
  stack.className = 'toasts';
  stack.role = 'status';
  stack.ariaAtomic = 'false'; // otherwise older notices would be read again with each new one
  stack.popover = 'manual';
  document.body.append(stack);
  stack.showPopover();
}

/** The container for one kind of notice. */
export function toastPlace(look = ''): HTMLElement {
  const place = document.createElement('div');
  place.className = look;
  stack.append(place);
  return place;
}

/** Ends a notice about a planned text. `heldBack` is what would keep it from leaving at its time. */
export const orWaits = (heldBack?: string): string =>
  heldBack ? ` As things are, it will wait: ${heldBack}` : '';

let place: HTMLElement | undefined;
let hiding: ReturnType<typeof setTimeout> | undefined;

/** Replaces the current notice, and shows the new one for its full time. */
export function showSimpleToast(message: string, timeToLive = 4000): void {
  place ??= toastPlace();
  render(html`<p class="toast">${message}</p>`, place);
  clearTimeout(hiding);
  hiding = setTimeout(() => render(nothing, place as HTMLElement), timeToLive);
}

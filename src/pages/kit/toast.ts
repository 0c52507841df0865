// Short notices at the bottom of the page that need no answer. They never cover each other.

import { html, nothing, render } from 'lit-html';

let stack: HTMLElement | undefined;

/**
 * The container for one kind of notice. It is always in the page, so that screen readers announce new text in
 * it.
 */
export function toastPlace(look = ''): HTMLElement {
  if (!stack) {
    stack = document.createElement('div');
    stack.className = 'toasts';
    stack.popover = 'manual';
    document.body.append(stack);
    stack.showPopover();
  }
  const place = document.createElement('div');
  place.className = look;
  place.role = 'status';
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

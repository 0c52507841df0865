// Short notices at the foot of the page that need no answer. None covers another.

import { html, nothing, render } from 'lit-html';

let stack: HTMLElement | undefined;

/**
 * A place for one kind of notice. It is always in the page, so that screen readers notice a new text in it.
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

let place: HTMLElement | undefined;
let hiding: ReturnType<typeof setTimeout> | undefined;

/** Replaces the notice that shows, and gives the new one its full time. */
export function showSimpleToast(message: string, timeToLive = 4000): void {
  place ??= toastPlace();
  render(html`<p class="toast">${message}</p>`, place);
  clearTimeout(hiding);
  hiding = setTimeout(() => render(nothing, place as HTMLElement), timeToLive);
}

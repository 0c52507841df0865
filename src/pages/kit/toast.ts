// The page's one toast: a short notice that nobody has to answer.

import { html, nothing, render } from 'lit-html';

let place: HTMLElement | undefined;
let hiding: ReturnType<typeof setTimeout> | undefined;

/** Replaces the notice that shows, and gives the new one its full time. */
export function showSimpleToast(message: string, timeToLive = 4000): void {
  if (!place) {
    place = document.createElement('div');
    place.className = 'toasts';
    place.role = 'status';
    place.popover = 'manual';
    document.body.append(place);
    place.showPopover();
  }
  render(html`<p class="toast">${message}</p>`, place);
  clearTimeout(hiding);
  hiding = setTimeout(() => render(nothing, place as HTMLElement), timeToLive);
}

// Layers that block the page, such as modals. Keeps the list of open ones, keeps the focus inside them, and
// decides what closes them.

import { nothing, render } from 'lit-html';

export interface OverlayOptions {
  id: string;
  template(): unknown;
  /**
   * `intro-overlay` covers the whole window. `modal-overlay` dims the page behind a panel; `clear-overlay`
   * does not.
   */
  look?: 'modal-overlay' | 'intro-overlay' | 'clear-overlay';
  /** Which user actions call `askToClose`. Default: none, so only the layer's own buttons close it. */
  closeBy?: { escape?: boolean; backdrop?: boolean };
  /** Called before Escape, a click outside or the ✕ closes the layer. */
  mayClose?(): Promise<boolean>;
  /** Called after the layer was closed, in whatever way. */
  onClose?(): void;
}

export interface Overlay {
  id: string;
  element: HTMLElement;
  draw(): void;
  /** Closes at once. */
  close(): void;
  /** Closes the layer as if the user did it: calls `mayClose` first. */
  askToClose(): Promise<void>;
}

const open: (Overlay & { options: OverlayOptions })[] = [];
const listeners: (() => void)[] = [];

/** The open layers, from bottom to top. */
export function openOverlays(): readonly Overlay[] {
  return open;
}

/** Called after a layer was opened or closed. */
export function onOverlaysChange(listener: () => void): void {
  listeners.push(listener);
}

/** Shows a layer above everything else. Replaces an open layer with the same id. */
export function openOverlay(options: OverlayOptions): Overlay {
  open.find(({ id }) => id === options.id)?.close();
  const opener = document.activeElement;
  const element = document.createElement('div');
  element.id = options.id;
  element.className = options.look ?? 'modal-overlay';

  const overlay = {
    id: options.id,
    options,
    element,
    draw() {
      // The user may have closed the layer while it was waiting for an answer.
      if (element.isConnected) render(options.template(), element);
    },
    close() {
      if (!open.includes(overlay)) return;
      open.splice(open.indexOf(overlay), 1);
      render(nothing, element);
      element.remove();
      blockWhatIsBelow();
      if (opener instanceof HTMLElement && opener.isConnected && !opener.closest('[inert]')) {
        opener.focus({ preventScroll: true });
      } else if (open.length > 0) {
        focusInto(open[open.length - 1].element);
      }
      options.onClose?.();
      for (const listener of listeners) listener();
    },
    async askToClose() {
      if (!options.mayClose || (await options.mayClose())) overlay.close();
    },
  };

  // Selecting text in the panel and releasing the button outside is also reported as a click on the overlay.
  // So the button must have been pressed there too.
  let pressedBeside = false;
  element.addEventListener('pointerdown', (event) => {
    pressedBeside = event.target === element;
  });
  element.addEventListener('click', (event) => {
    if (options.closeBy?.backdrop && pressedBeside && event.target === element) overlay.askToClose();
  });

  document.body.append(element);
  overlay.draw();
  open.push(overlay);
  blockWhatIsBelow();
  focusInto(element);
  for (const listener of listeners) listener();
  return overlay;
}

function blockWhatIsBelow(): void {
  const page = document.getElementById('page');
  if (page) page.inert = open.length > 0;
  for (const [index, { element }] of open.entries()) element.inert = index < open.length - 1;
  if (open.length > 0) document.addEventListener('keydown', onKey);
  else document.removeEventListener('keydown', onKey);
}

function focusInto(element: HTMLElement): void {
  const wanted =
    element.querySelector<HTMLElement>('[autofocus]') ??
    element.querySelector<HTMLElement>('[tabindex="-1"]') ??
    stops(element)[0];
  // In a low window, a field may be below the visible part of a long dialog. The buttons are always in sight, and a
  // long text above them has to show its beginning.
  wanted?.focus({ preventScroll: !wanted.matches('.modal-body [autofocus]') });
}

function onKey(event: KeyboardEvent): void {
  const top = open.at(-1);
  // While an input method is active, Escape and Tab are for its suggestions.
  if (!top || event.defaultPrevented || event.isComposing) return;
  if (event.key === 'Escape') {
    event.preventDefault();
    if (top.options.closeBy?.escape) top.askToClose();
  } else if (event.key === 'Tab') {
    const round = stops(top.element);
    const at = round.indexOf(document.activeElement as HTMLElement);
    if (event.shiftKey ? at > 0 : at !== round.length - 1) return;
    event.preventDefault();
    round.at(event.shiftKey ? -1 : 0)?.focus();
  }
}

/** The elements that can be reached with Tab. */
function stops(element: HTMLElement): HTMLElement[] {
  const all = element.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea, [tabindex]');
  return [...all].filter(
    (one) =>
      one.tabIndex >= 0 && !one.matches(':disabled') && one.checkVisibility({ visibilityProperty: true }),
  );
}

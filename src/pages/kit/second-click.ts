// Protects against double clicks that hit two different things. The first click may change the page, so that
// the second one would press something new, such as "Stop" instead of "Start", or the same button in the next
// row. So it only counts if it hits the same thing as the first. It also does not move the focus out of a
// field to which the first click led. Some people click so slowly that the system reports two single clicks;
// those are covered too. If a dialog or menu was opened or closed in between, the second click never counts,
// since the user cannot have seen the change yet.

const SLOW_MS = 1000;
/** The mouse may move by this many pixels between the two clicks. */
const SAME_SPOT = 5;
const LAYERS = '.modal-overlay, .clear-overlay, .intro-overlay, .menu';
const PRESSABLE = 'button, a, input, select, textarea, label, summary, [role="menuitem"], [tabindex]';

interface Thing {
  element: Element | null;
  /** The element's text, and the row, step or dialog around it. The same element can get another meaning. */
  meaning: string;
}

let first: (Thing & { layer: Element | null; event: MouseEvent }) | undefined;

export function startSecondClicks(): void {
  document.addEventListener('mousedown', stopStray, { capture: true });
  document.addEventListener('click', onClick, { capture: true });
}

function onClick(event: MouseEvent): void {
  if (!stopStray(event)) first = { ...thingAt(event.target), layer: layerOf(event.target), event };
}

function stopStray(event: MouseEvent): boolean {
  const clicked = thingAt(event.target);
  const isOther = first?.element !== clicked.element || first?.meaning !== clicked.meaning;
  const isStray = isOther && (event.detail > 1 || isSlowSecond(event));
  if (isStray) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  return isStray;
}

function isSlowSecond(event: MouseEvent): boolean {
  // Clicks that were made with the keyboard have no count and no position.
  if (!first?.event.detail || !event.detail) return false;
  const { timeStamp, clientX, clientY } = first.event;
  return (
    event.timeStamp - timeStamp < SLOW_MS &&
    Math.hypot(event.clientX - clientX, event.clientY - clientY) <= SAME_SPOT &&
    layerOf(event.target) !== first.layer
  );
}

const layerOf = (target: EventTarget | null) => (target instanceof Element ? target.closest(LAYERS) : null);

function thingAt(target: EventTarget | null): Thing {
  const there = target instanceof Element ? target : null;
  const hit = there?.closest(PRESSABLE);
  if (!hit) return { element: there, meaning: '' };
  // A click on a label also triggers a click on its control, so both count as the same element.
  const element = hit instanceof HTMLLabelElement ? (hit.control ?? hit) : hit;
  const place = element.parentElement?.closest('[aria-label], [aria-labelledby]');
  return { element, meaning: [element.id, nameOf(element), place ? nameOf(place) : ''].join('\n') };
}

function nameOf(element: Element): string {
  const title = element.getAttribute('aria-labelledby');
  const named = title ? document.getElementById(title) : null;
  return element.getAttribute('aria-label') ?? (named ?? element).textContent ?? '';
}

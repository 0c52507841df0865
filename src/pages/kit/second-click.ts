// The first click of a double click may change the page. The second one counts only if it meets the same
// thing again: it must not press what has just come under the pointer, such as "Stop" in the place of
// "Start", or the same button of the next row. It also leaves the keyboard in the field that the first click
// led to. Some people click twice so slowly that the system counts two clicks. If a dialog or a menu has
// opened or closed in between, the second click does not count either: the user cannot have seen yet what is
// there.

const SLOW_MS = 1000;
/** The hand may move this many pixels between the two clicks. */
const SAME_SPOT = 5;
const LAYERS = '.modal-overlay, .clear-overlay, .intro-overlay, .menu';
const PRESSABLE = 'button, a, input, select, textarea, label, summary, [role="menuitem"], [tabindex]';

interface Thing {
  element: Element | null;
  /** What the element says, and in which row, step or dialog: the same element may change its meaning. */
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
  const met = thingAt(event.target);
  const isOther = first?.element !== met.element || first?.meaning !== met.meaning;
  const isStray = isOther && (event.detail > 1 || isSlowSecond(event));
  if (isStray) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  return isStray;
}

function isSlowSecond(event: MouseEvent): boolean {
  // Clicks that the keyboard made have no count, and no place.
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
  // The browser clicks what a label stands for as well.
  const element = hit instanceof HTMLLabelElement ? (hit.control ?? hit) : hit;
  const place = element.parentElement?.closest('[aria-label], [aria-labelledby]');
  return { element, meaning: [element.id, nameOf(element), place ? nameOf(place) : ''].join('\n') };
}

function nameOf(element: Element): string {
  const title = element.getAttribute('aria-labelledby');
  const named = title ? document.getElementById(title) : null;
  return element.getAttribute('aria-label') ?? (named ?? element).textContent ?? '';
}

// The first click of a double click may change the page. The second one counts only where it meets the same thing again,
// and never presses what has just come under the pointer: "Stop" where "Start" stood, or the same button of the next row.
// Nor does it take the keyboard from the field that the first click led to.

const PRESSABLE = 'button, a, input, select, textarea, label, summary, [role="menuitem"], [tabindex]';

interface Thing {
  element: Element | null;
  /** An element may stay and mean something else: what it says, and in which row, step or dialog. */
  meaning: string;
}

let first: Thing | undefined;

export function startSecondClicks(): void {
  document.addEventListener('mousedown', stopStray, { capture: true });
  document.addEventListener('click', onClick, { capture: true });
}

function onClick(event: MouseEvent): void {
  if (!stopStray(event)) first = thingAt(event.target);
}

function stopStray(event: MouseEvent): boolean {
  const met = thingAt(event.target);
  const isStray = event.detail > 1 && (first?.element !== met.element || first?.meaning !== met.meaning);
  if (isStray) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  return isStray;
}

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

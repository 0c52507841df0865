// Keeps what the user is reading, or about to click, in the same place on the screen while the page around it
// changes.

type Find = () => Element | null | undefined;

interface Place {
  list: HTMLElement | null;
  /** The element that scrolls, if it is not the list itself. */
  scroller?: Element | null;
}

/**
 * After the change, the first element of `anchors` that still exists is at the same place on the screen as
 * before. If the list is too short to scroll there, empty space is added until the mouse leaves, or the user
 * clicks somewhere else.
 */
export function keepInPlace(anchors: Find[], { list, scroller = list }: Place, change: () => void): void {
  const top = (find: Find) => find()?.getBoundingClientRect().top;
  const before = anchors.map((find) => ({ find, top: top(find) }));
  const scrolled = scroller?.scrollTop ?? 0;
  if (list) removeSpacer(list);
  change();
  const kept = before.find((one) => one.top !== undefined && top(one.find) !== undefined);
  if (!kept || !list || !scroller) return;

  const tooLow = () => Math.round((top(kept.find) ?? 0) - (kept.top ?? 0));
  scroller.scrollTop = scrolled;
  scroller.scrollTop += tooLow();
  const missing = tooLow();
  if (missing !== 0) {
    list.style.setProperty(missing < 0 ? 'padding-top' : 'padding-bottom', `${Math.abs(missing)}px`);
    scroller.scrollTop += tooLow();
    list.addEventListener('pointerleave', onLeave, { once: true });
    const onClick = ({ target }: Event) => list.contains(target as Node) || removeSpacer(list);
    document.addEventListener('click', onClick, { capture: true, once: true });
  }
  keepWhileDrawn(list, scroller, () => (top(kept.find) === undefined ? 0 : tooLow()));
}

/** Longer than a busy computer needs for it. */
const DRAWN_MS = 5000;
let drawing: ResizeObserver | undefined;

/**
 * New rows above the visible part get their real height only when the browser draws them, shortly after the
 * change. This corrects the scroll position before the user sees it, unless they are scrolling themselves.
 */
function keepWhileDrawn(list: HTMLElement, scroller: Element, tooLow: () => number): void {
  drawing?.disconnect();
  let at = scroller.scrollTop;
  const observer = new ResizeObserver(() => {
    if (scroller.scrollTop !== at || !list.checkVisibility()) return observer.disconnect();
    scroller.scrollTop += tooLow();
    at = scroller.scrollTop;
  });
  drawing = observer;
  for (const part of [list, list.firstElementChild]) if (part) observer.observe(part);
  setTimeout(() => observer.disconnect(), DRAWN_MS);
}

const onLeave = ({ currentTarget }: Event) => removeSpacer(currentTarget as HTMLElement);

/** Removes the empty space. Call this when the user continues with something else in the list. */
export function removeSpacer(list: HTMLElement | null): void {
  list?.style.removeProperty('padding-top');
  list?.style.removeProperty('padding-bottom');
}

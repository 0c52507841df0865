// Keeps what the user is reading, or about to click, in its place while the page around it changes.

type Find = () => Element | null | undefined;

interface Place {
  list: HTMLElement | null;
  /** The element that scrolls, where the list does not do so itself. */
  scroller?: Element | null;
}

/**
 * After the change, the first element of `held` that is still there is where it was on the screen, whatever
 * grew or shrank around it. At the end of the list, where nothing is left to scroll, empty room is added
 * until the mouse leaves.
 */
export function inPlace(held: Find[], { list, scroller = list }: Place, change: () => void): void {
  const top = (find: Find) => find()?.getBoundingClientRect().top;
  const before = held.map((find) => ({ find, top: top(find) }));
  const scrolled = scroller?.scrollTop ?? 0;
  if (list) closeUp(list);
  change();
  const kept = before.find((one) => one.top !== undefined && top(one.find) !== undefined);
  if (!kept || !list || !scroller) return;

  const tooLow = () => Math.round((top(kept.find) ?? 0) - (kept.top ?? 0));
  scroller.scrollTop = scrolled;
  scroller.scrollTop += tooLow();
  const missing = tooLow();
  if (missing === 0) return;
  list.style.setProperty(missing < 0 ? 'padding-top' : 'padding-bottom', `${Math.abs(missing)}px`);
  scroller.scrollTop += tooLow();
  list.addEventListener('pointerleave', onLeave, { once: true });
}

const onLeave = ({ currentTarget }: Event) => closeUp(currentTarget as HTMLElement);

/** Takes the empty room away, when the user goes on to something else in the list. */
export function closeUp(list: HTMLElement | null): void {
  list?.style.removeProperty('padding-top');
  list?.style.removeProperty('padding-bottom');
}

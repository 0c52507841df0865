// Keeps what somebody reads, or is about to click, where it is while the page around it changes.

type Find = () => Element | null | undefined;

interface Place {
  list: HTMLElement | null;
  /** What scrolls, where the list does not do so itself. */
  scroller?: Element | null;
}

/**
 * After the change the first of them that is still there stands where it stood on the screen, whatever grew or shrank
 * around it. Where the list ends, and nothing is left to scroll, empty room takes its place until the mouse leaves.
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

/** Takes the empty room away, for whoever goes on to something else in the list. */
export function closeUp(list: HTMLElement | null): void {
  list?.style.removeProperty('padding-top');
  list?.style.removeProperty('padding-bottom');
}

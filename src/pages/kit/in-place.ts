// Keeps what somebody reads where it is while the page around it changes.

/** After the change the element stands where it stood on the screen, whatever grew or shrank above it. */
export function inPlace(
  find: () => Element | null | undefined | false | '',
  scroller: () => Element | null | undefined,
  change: () => void,
): void {
  const top = () => (find() || undefined)?.getBoundingClientRect().top;
  const before = top();
  change();
  const after = top();
  if (before !== undefined && after !== undefined && before !== after)
    scroller()?.scrollBy(0, after - before);
}

// Removes entries that are out of view from long lists, and keeps the space for them.

const KEPT_SCREENS = 1;

export function forgetWhatIsOutOfView(selector: string): void {
  const list = document.querySelector(selector);
  if (!list) return;
  const rows = new Map<Element, Element>();
  addEventListener('scroll', () => {
    for (const row of [...list.children]) {
      const { top, bottom, height } = row.getBoundingClientRect();
      const isNear = bottom > -KEPT_SCREENS * innerHeight && top < (1 + KEPT_SCREENS) * innerHeight;
      const kept = rows.get(row);
      if (isNear && kept) {
        row.replaceWith(kept);
        rows.delete(row);
      }
      if (isNear || kept || !row.matches('[data-post]')) continue;
      const space = document.createElement('div');
      space.style.height = `${height}px`;
      rows.set(space, row);
      row.replaceWith(space);
    }
  });
}

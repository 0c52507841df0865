import type { Page } from 'puppeteer-core';

const watched = new WeakSet<Page>();

/** A desktop browser asks whether to leave a page with unsent text, and nothing loads until it is told. */
export function leaveWithoutAsking(page: Page): void {
  if (watched.has(page)) return;
  watched.add(page);
  page.on('dialog', (dialog) => void dialog.accept().catch(() => {}));
}

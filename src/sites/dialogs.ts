import type { Page } from 'puppeteer-core';

/** By their keyboards: pages whose loads are counted are wrapped anew for each task. */
const watched = new WeakSet<Page['keyboard']>();

/** A desktop browser asks whether to leave a page with unsent text, and nothing loads until it is told. */
export function leaveWithoutAsking(page: Page): void {
  if (watched.has(page.keyboard)) return;
  watched.add(page.keyboard);
  page.on('dialog', (dialog) => void dialog.accept().catch(() => {}));
}

// Makes a hidden page believe that it has the focus, so that editors accept text.

import type { CDPSession, Page } from 'puppeteer-core';

const ANSWER_MS = 5_000;
const sessions = new WeakMap<Page, CDPSession>();

/**
 * Focus, layout and painting settings only last as long as the session that made them. So each page has one
 * session for them that stays open.
 */
export async function lastingSession(page: Page): Promise<CDPSession> {
  const known = sessions.get(page);
  if (known && !known.detached) return known;
  const session = await page.createCDPSession();
  sessions.set(page, session);
  return session;
}

/**
 * Removes the focus and sets it again. Do not use this on a page on which somebody is working, since open
 * menus would close.
 */
export async function renewFocusEmulation(page: Page): Promise<void> {
  try {
    const session = await lastingSession(page);
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: false }, { timeout: ANSWER_MS });
  } catch {} // enabling it below creates a new session
  await enableFocusEmulation(page);
}

/** Makes the page believe that it has the focus. Tries twice, and never throws. */
export async function enableFocusEmulation(page: Page): Promise<void> {
  for (let attempt = 1; attempt <= 2; attempt++) {
    try {
      const session = await lastingSession(page);
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true }, { timeout: ANSWER_MS });
      return;
    } catch {
      sessions.delete(page);
    }
  }
}

// Makes a page that nobody looks at believe that it has the keyboard, so that editors accept text.

import type { CDPSession, Page } from 'puppeteer-core';

const ANSWER_MS = 5_000;
const sessions = new WeakMap<Page, CDPSession>();

/** A page's one session for settings that end with their session: focus, layout, painting. */
export async function lastingSession(page: Page): Promise<CDPSession> {
  const known = sessions.get(page);
  if (known && !known.detached) return known;
  const session = await page.createCDPSession();
  sessions.set(page, session);
  return session;
}

/** Takes the focus away and gives it back. Not for a page on which somebody works: open menus would close. */
export async function renewFocusEmulation(page: Page): Promise<void> {
  try {
    const session = await lastingSession(page);
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: false }, { timeout: ANSWER_MS });
  } catch {} // enabling it below finds a new session
  await enableFocusEmulation(page);
}

/** Makes the page believe that it has the focus. Never throws; tries twice. */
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

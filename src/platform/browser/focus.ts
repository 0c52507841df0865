// A page that nobody looks at believes that it has the keyboard, so that editors accept text.

import type { CDPSession, Page } from 'puppeteer-core';

const ANSWER_MS = 5_000;
const sessions = new WeakMap<Page, CDPSession>();

/** The one session of a page on which lives what ends with its session: focus, layout, painting. */
export async function lastingSession(page: Page): Promise<CDPSession> {
  const known = sessions.get(page);
  if (known && !known.detached) return known;
  const session = await page.createCDPSession();
  sessions.set(page, session);
  return session;
}

/** A page on which somebody works would lose what is open there. */
export async function renewFocusEmulation(page: Page): Promise<void> {
  try {
    const session = await lastingSession(page);
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: false }, { timeout: ANSWER_MS });
  } catch {} // then it is the one below that finds a new session
  await enableFocusEmulation(page);
}

/** Never throws; tries twice. */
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

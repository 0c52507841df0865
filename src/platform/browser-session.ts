// Calls to a browser that concern no single page.

import type { Browser, CDPSession } from 'puppeteer-core';

/**
 * Opens a session to the browser as a whole. Every connected client appears as one more "browser" in its
 * list, and the library takes the first for our own, though it may belong to another program that is just
 * leaving. An open session lives on when that client has gone.
 */
export async function browserSession(browser: Browser): Promise<CDPSession> {
  const clients = browser.targets().filter((target) => target.type() === 'browser');
  for (const client of clients.slice(0, -1)) {
    const session = await client.createCDPSession().catch(() => null);
    if (session) return session;
  }
  return (clients.at(-1) ?? browser.target()).createCDPSession();
}

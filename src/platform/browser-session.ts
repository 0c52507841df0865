// Calls to a browser that are not about a single page.

import type { Browser, CDPSession } from 'puppeteer-core';

/**
 * Opens a session to the browser as a whole. Each connected client also appears as a "browser" in the list of
 * targets. The library would take the first one, which may belong to another program that is about to
 * disconnect. An open session survives that.
 */
export async function browserSession(browser: Browser): Promise<CDPSession> {
  const clients = browser.targets().filter((target) => target.type() === 'browser');
  for (const client of clients.slice(0, -1)) {
    const session = await client.createCDPSession().catch(() => null);
    if (session) return session;
  }
  return (clients.at(-1) ?? browser.target()).createCDPSession();
}

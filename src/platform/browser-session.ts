// Calls to a browser that concern no single page.

import type { Browser, CDPSession } from 'puppeteer-core';

/**
 * Every client stands in the browser's list as one more "browser", and the library takes the first for our own.
 * It may belong to another program that is just leaving. A session that was opened outlives whoever it belongs to.
 */
export async function browserSession(browser: Browser): Promise<CDPSession> {
  const clients = browser.targets().filter((target) => target.type() === 'browser');
  for (const client of clients.slice(0, -1)) {
    const session = await client.createCDPSession().catch(() => null);
    if (session) return session;
  }
  return (clients.at(-1) ?? browser.target()).createCDPSession();
}

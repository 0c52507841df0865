// Which account is logged in. People have several, and switch between them.

import type { Page } from 'puppeteer-core';
import { normHandle } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';

export interface XAccount {
  /** Empty when the page does not show it, for example when writing a post on a small screen. */
  handle: string;
  /** The site's number for the account, as text; empty when it cannot be read. */
  id: string;
}

export async function readAccount(page: Page): Promise<XAccount> {
  const handle = await readPage(page, readProfileLink);
  const cookies = await page.browserContext().cookies();
  const selected = cookies.find(
    ({ name, domain }) => name === 'twid' && /(^|\.)(x|twitter)\.com$/.test(domain),
  );
  return { handle: normHandle(handle), id: accountId(selected?.value) };
}

/** Waits until the page shows which account is logged in. */
export async function awaitAccount(page: Page): Promise<XAccount> {
  const look = async () => {
    const account = await readAccount(page);
    return account.handle !== '' && account;
  };
  return (await waitFor(look, { ms: 10_000, everyMs: 500 })) ?? readAccount(page);
}

export function accountId(cookie = ''): string {
  try {
    return /^u=(\d+)$/.exec(decodeURIComponent(cookie))?.[1] ?? '';
  } catch {
    return '';
  }
}

function readProfileLink(dom: Dom): string {
  const link = dom.find('a[data-testid="AppTabBar_Profile_Link"]');
  return link && dom.isVisible(link) ? (link.getAttribute('href') ?? '').replaceAll('/', '') : '';
}

import type { Page } from 'puppeteer-core';
import type { SiteAccount } from '../../browser/browser.ts';
import { type Dom, readPage } from '../page-functions.ts';

/** From the link to the own profile, which belongs to the site's own menu. */
export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const name = await readPage(page, readOwnProfile);
  return name ? { name } : undefined;
}

function readOwnProfile(dom: Dom): string {
  for (const link of dom.findAll('a[href]') as HTMLAnchorElement[]) {
    const name = /^\/([\w.]+)\/?$/.exec(link.pathname)?.[1];
    const isOwn = name && /profile/i.test(dom.labelOf(link)) && !link.closest('main');
    if (isOwn && dom.isVisible(link)) return name;
  }
  return '';
}

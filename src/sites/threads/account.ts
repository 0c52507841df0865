import type { Page } from 'puppeteer-core';
import type { SiteAccount } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';

/** Reads the account from the link to the user's profile in the site's menu. */
export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const name = await readPage(page, readOwnProfile);
  return name ? { name } : undefined;
}

function readOwnProfile(dom: Dom): string {
  const icons = dom.findAll('a[href^="/@"] svg[aria-label]');
  const icon = icons.find((icon) => dom.says(icon, 'threads.profile') === 'yes');
  const link = icon?.closest('a')?.getAttribute('href') ?? '';
  return /^\/@([\w.]+)\/?$/.exec(link)?.[1] ?? '';
}

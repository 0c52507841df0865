import type { Page } from 'puppeteer-core';
import type { SiteAccount } from '../../browser/browser.ts';
import { type Dom, readPage } from '../page-functions.ts';

/** The account that comments: a person, or the Page that they have switched to. Every page holds it. */
export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const data = await readPage(page, readOwnData);
  if (!data) return undefined;
  const { NAME: name, ACCOUNT_ID: account, USER_ID: id = account } = JSON.parse(data);
  // Strangers have the number 0 and no name.
  return name ? { name, id } : undefined;
}

/** Whether the account has this name, or the one in its profile's address. */
export function isNamed({ name, id }: SiteAccount, known: string): boolean {
  const letters = (written: string) => written.toLowerCase().replace(/[^\p{L}]/gu, '');
  const [full, own] = [name, known].map(letters);
  if (own) return full.includes(own) || own.includes(full);
  return !known.trim() || known.trim() === id;
}

function readOwnData(dom: Dom): string | undefined {
  for (const script of dom.findAll('script:not([src])')) {
    const [, data] = /"CurrentUserInitialData",\s*\[\],\s*(\{[^{}]*\})/.exec(script.textContent ?? '') ?? [];
    if (data) return data;
  }
  return undefined;
}

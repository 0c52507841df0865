import type { Page } from 'puppeteer-core';
import { facebookName, isSameName, type SiteAccount } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';

/**
 * The account that comments: a person, or the Page to which they have switched. Every page of the site
 * contains it.
 */
export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const data = await readPage(page, readOwnData);
  if (!data) return undefined;
  const { NAME: name, ACCOUNT_ID: account, USER_ID: id = account } = JSON.parse(data);
  // For visitors who are not logged in, the id is 0 and the name is missing.
  return name ? { name, id } : undefined;
}

/** Whether this is the name or the number of the account, or a profile's address with one of them. */
export function isNamed({ name, id }: SiteAccount, known: string): boolean {
  return isSameName(name, facebookName(known)) || (!!id && known.split(/\D+/).includes(id));
}

function readOwnData(dom: Dom): string | undefined {
  for (const script of dom.findAll('script:not([src])')) {
    const [, data] = /"CurrentUserInitialData",\s*\[\],\s*(\{[^{}]*\})/.exec(script.textContent ?? '') ?? [];
    if (data) return data;
  }
  return undefined;
}

// Finds out who is logged in. The site shows full names with titles, while the settings of agents contain a
// name or the address of a profile.

import type { Page } from 'puppeteer-core';
import { isSameName, linkedinSlug, type SiteAccount } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';

/** The account. `id` is the slug in the profile's address, which only a few pages show. */
export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const { name, profile } = await readPage(page, readOwnName);
  const id = linkedinSlug(profile);
  return name ? { name, ...(id && { id }) } : undefined;
}

/** Whether this is the name or the slug of the account. Titles, such as "MBA", stand behind a comma. */
export const isPerson = ({ name, id }: SiteAccount, known: string): boolean =>
  plainSlug(known) === id || isSameName(name, known) || isSameName(name.split(',')[0], known);

/** A name or a slug in a form that can be compared. Slugs in addresses are URL-encoded. */
function simple(name: string): string {
  const text = name.trim().replace(/^@/, '').toLowerCase();
  try {
    return decodeURIComponent(text).normalize('NFC');
  } catch {
    return text.normalize('NFC');
  }
}

/** A slug, or the slug in an address, in a form that can be compared. */
export const plainSlug = (written: string): string => linkedinSlug(written) ?? simple(written);

function readOwnName(dom: Dom): { name: string; profile: string } {
  const photo = dom.find('img.global-nav__me-photo');
  const card = dom.find('.feed-identity-module a[href*="/in/"]');
  const name = photo?.getAttribute('alt')?.replace(/^Photo of /, '') || dom.textOf(card);
  return { name: name.trim(), profile: card?.getAttribute('href') ?? '' };
}

// Who is logged in. The site shows full names with titles, while agents know people by name or by the address
// of their profile.

import type { Page } from 'puppeteer-core';
import type { SiteAccount } from '../../browser/browser.ts';
import { linkedinSlug } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';

/** The account. `id` is the slug in the profile's address, which few pages show. */
export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const { name, profile } = await readPage(page, readOwnName);
  const id = linkedinSlug(profile);
  return name ? { name, ...(id && { id }) } : undefined;
}

/** Whether the account has this name or slug. When the page shows no slug, a given slug proves nothing. */
export function isPerson({ name, id }: SiteAccount, known: string): boolean {
  const own = simple(known);
  if (!own || plainSlug(known) === id) return true;
  const full = simple(name);
  if (full && (full.includes(own) || own.includes(full))) return true;
  return !id && !/\s/.test(own);
}

/** A name or a slug in the form used for comparing: addresses hold slugs encoded. */
function simple(name: string): string {
  const text = name.trim().replace(/^@/, '').toLowerCase();
  try {
    return decodeURIComponent(text).normalize('NFC');
  } catch {
    return text.normalize('NFC');
  }
}

/** The form used for comparing, from a slug or from an address that holds one. */
export const plainSlug = (written: string): string => linkedinSlug(written) ?? simple(written);

function readOwnName(dom: Dom): { name: string; profile: string } {
  const photo = dom.find('img.global-nav__me-photo');
  const card = dom.find('.feed-identity-module a[href*="/in/"]');
  const name = photo?.getAttribute('alt')?.replace(/^Photo of /, '') || dom.textOf(card);
  return { name: name.trim(), profile: card?.getAttribute('href') ?? '' };
}

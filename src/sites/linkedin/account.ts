// Who is logged in. The site writes people's names in full and with titles, agents know them by name or by the
// address of their profile.

import type { Page } from 'puppeteer-core';
import type { SiteAccount } from '../../browser/browser.ts';
import { linkedinSlug } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';

/** `id` is the slug in the address of the profile, which few pages show. */
export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const { name, profile } = await readPage(page, readOwnName);
  const id = linkedinSlug(profile);
  return name ? { name, ...(id && { id }) } : undefined;
}

/** Whether a person goes by this name or slug. Where the page shows no slug, one is no proof of anything. */
export function isPerson({ name, id }: SiteAccount, known: string): boolean {
  const own = simple(known);
  if (!own || plainSlug(known) === id) return true;
  const full = simple(name);
  if (full && (full.includes(own) || own.includes(full))) return true;
  return !id && !/\s/.test(own);
}

/** A name or a slug in the one form in which they are compared: addresses hold slugs encoded. */
function simple(name: string): string {
  const text = name.trim().replace(/^@/, '').toLowerCase();
  try {
    return decodeURIComponent(text).normalize('NFC');
  } catch {
    return text.normalize('NFC');
  }
}

/** Of a slug, or of the address that holds it. */
export const plainSlug = (written: string): string => linkedinSlug(written) ?? simple(written);

function readOwnName(dom: Dom): { name: string; profile: string } {
  const photo = dom.find('img.global-nav__me-photo');
  const card = dom.find('.feed-identity-module a[href*="/in/"]');
  const name = photo?.getAttribute('alt')?.replace(/^Photo of /, '') || dom.textOf(card);
  return { name: name.trim(), profile: card?.getAttribute('href') ?? '' };
}

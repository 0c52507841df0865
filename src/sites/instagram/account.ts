// Finds out who is logged in, from the link to the user's profile in the site's menu.

import type { Page } from 'puppeteer-core';
import { instagramHandle, type SiteAccount } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { personAt } from './addresses.ts';

export interface ProfileLink {
  path: string;
  /** The text of the link. */
  text: string;
  /** The link's label for screen readers. */
  label: string;
  /** The alternative texts of the images in the link. */
  picture: string;
}

export async function readAccount(page: Page): Promise<SiteAccount | undefined> {
  const name = extractLoggedInHandle(await readPage(page, readLinks));
  return name ? { name } : undefined;
}

/** Whether this account is logged in. `actual` is empty when the page does not show who is. */
export async function verifyLoggedInHandle(
  page: Page,
  expected: string,
  /** How long to wait for the menu, which appears later than the page. */
  { patienceMs = 5000 } = {},
): Promise<{ ok: boolean; actual: string }> {
  const look = () => readAccount(page).catch(() => undefined);
  const account = await waitFor(look, { ms: patienceMs, everyMs: 1000 });
  const actual = account?.name ?? '';
  return { ok: actual !== '' && actual === instagramHandle(expected), actual };
}

/**
 * Signs of the link to the user's own profile, the most reliable first. The weaker ones can also match links
 * to other people.
 */
const EVIDENCE = [
  ['text', /^profile$/i],
  ['label', /profile/i],
  ['picture', /profile/i],
] as const;

/** The handle of the account; empty when several are possible. */
export function extractLoggedInHandle(links: ProfileLink[]): string {
  for (const [where, words] of EVIDENCE) {
    const named = links.filter((link) => words.test(link[where])).map(({ path }) => personAt(path));
    const [handle = '', ...others] = new Set(named.filter(Boolean));
    if (handle) return others.length > 0 ? '' : handle;
  }
  return '';
}

function readLinks(dom: Dom): ProfileLink[] {
  const links = dom.findAll('a[href]') as HTMLAnchorElement[];
  return links
    .filter((link) => !link.closest('main') && dom.isVisible(link))
    .map((link) => ({
      path: link.pathname,
      text: dom.textOf(link),
      label: [link, ...dom.findAll('[aria-label]', link)]
        .flatMap((part) => [part.ariaLabel, part.title])
        .join(' '),
      picture: dom
        .findAll('img[alt]', link)
        .map((picture) => picture.getAttribute('alt'))
        .join(' '),
    }));
}

// The do-not-contact list for X. People are only recognised by their handle.

import type { SuppressedXProfile } from '../shared/shared.ts';
import { type Paste, parsePaste } from './suppression-paste.ts';
import { normalize, valid } from './x-handles.ts';

export type XProfile = Omit<SuppressedXProfile, 'addedAt'>;

/** The first parts of the site's own addresses, which are never handles. */
const ROUTES = new Set([
  'home',
  'search',
  'i',
  'settings',
  'explore',
  'notifications',
  'messages',
  'compose',
  'intent',
  'share',
  'hashtag',
  'login',
  'logout',
  'signup',
  'tos',
  'privacy',
  'about',
  'jobs',
]);

/** The normalised handle; null for a text that cannot be one. */
export function normalizeXHandle(raw: unknown): string | null {
  const handle = normalize(raw);
  return valid(raw) && !ROUTES.has(handle) ? handle : null;
}

/** Reads a handle or the address of a profile. Addresses of posts and other pages are refused. */
export function parseXHandle(raw: unknown): string | null {
  const text = String(raw ?? '').trim();
  if (!/[/.]/.test(text)) return normalizeXHandle(text);
  try {
    const { hostname, pathname } = new URL(/^https?:\/\//i.test(text) ? text : `https://${text}`);
    const [handle, ...more] = pathname.split('/').filter(Boolean);
    if (!/^((www|mobile)\.)?(x|twitter)\.com$/.test(hostname) || more.length > 0) return null;
    return normalizeXHandle(decodeURIComponent(handle ?? ''));
  } catch {
    return null;
  }
}

/** The handles of a stored list, or of a list of handles. Invalid ones are left out. */
export function suppressedXHandles(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  return list
    .map((element) => normalizeXHandle(element?.handle ?? element))
    .filter((handle) => handle !== null);
}

export function isXSuppressed(handle: unknown, list: unknown): boolean {
  const wanted = normalizeXHandle(handle);
  return wanted !== null && suppressedXHandles(list).includes(wanted);
}

export function parseXSuppressionInput(raw: unknown): Paste<XProfile> {
  return parsePaste(raw, parseXHandle, (handle) => ({ handle, url: `https://x.com/${handle}`, name: '' }));
}

// The LinkedIn do-not-contact list. People match by their profile's slug and by nothing else.

import { linkedinProfileUrl, linkedinSlug, type SuppressedLinkedinProfile } from '../shared/shared.ts';
import { plainSlug } from './handles.ts';
import { type Paste, parsePaste } from './suppression-paste.ts';

export type LinkedinProfile = Omit<SuppressedLinkedinProfile, 'addedAt'>;

/** Of the address or path of a profile; a bare word may be a slip and is none. */
export const parseProfileUrl = linkedinSlug;

/** The lower-case slugs of a stored list, or of a list of slugs. */
export function suppressedSlugs(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  return list.map(slugOf).filter(Boolean);
}

/** Addresses may hold the slug percent-encoded: it is found in either writing. */
export function isSuppressed(slug: string | null | undefined, list: unknown): boolean {
  if (!slug) return false;
  const wanted = plainSlug(slug);
  return suppressedSlugs(list).some((listed) => plainSlug(listed) === wanted);
}

export function parseSuppressionInput(raw: unknown): Paste<LinkedinProfile> {
  return parsePaste(raw, linkedinSlug, (slug) => ({ slug, url: linkedinProfileUrl(slug), name: '' }));
}

/** An element of a list: an entry or a bare slug. */
function slugOf(element: unknown): string {
  const slug = typeof element === 'string' ? element : (element as { slug?: unknown } | null)?.slug;
  return typeof slug === 'string' ? slug.toLowerCase() : '';
}

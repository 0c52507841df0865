// The LinkedIn do-not-contact list. People match by their profile's slug and by nothing else.

import { linkedinProfileUrl, linkedinSlug, type SuppressedLinkedinProfile } from '../shared/shared.ts';
import { plainSlug } from './handles.ts';
import { type Paste, parsePaste } from './suppression-paste.ts';

export type LinkedinProfile = Omit<SuppressedLinkedinProfile, 'addedAt'>;

/** Of the address or path of a profile; a bare word may be a slip and is none. */
export const parseProfileUrl = linkedinSlug;

/** The slugs of a stored list, or of a list of slugs, each in its one writing. */
export function suppressedSlugs(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  return list
    .map((element) => plainSlug(typeof element === 'string' ? element : element?.slug))
    .filter(Boolean);
}

/** Addresses may hold the slug percent-encoded: it is found in either writing. */
export function isSuppressed(slug: string | null | undefined, list: unknown): boolean {
  return Boolean(slug) && suppressedSlugs(list).includes(plainSlug(slug));
}

export function parseSuppressionInput(raw: unknown): Paste<LinkedinProfile> {
  return parsePaste(raw, parseProfileUrl, (slug) => ({ slug, url: linkedinProfileUrl(slug), name: '' }));
}

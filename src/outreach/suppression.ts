// The do-not-contact list for LinkedIn. People are only recognised by their profile's slug.

import { linkedinProfileUrl, linkedinSlug, type SuppressedLinkedinProfile } from '../shared/shared.ts';
import { plainSlug } from './handles.ts';
import { type Paste, parsePaste } from './suppression-paste.ts';

export type LinkedinProfile = Omit<SuppressedLinkedinProfile, 'addedAt'>;

/** The slug in a profile's address or path. A single word is refused, since it may be a mistake. */
export const parseProfileUrl = linkedinSlug;

/** The slugs of a stored list, or of a list of slugs, all in the normalised form. */
export function suppressedSlugs(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  return list
    .map((element) => plainSlug(typeof element === 'string' ? element : element?.slug))
    .filter(Boolean);
}

/** Finds the slug in both forms, percent-encoded and plain. */
export function isSuppressed(slug: string | null | undefined, list: unknown): boolean {
  return Boolean(slug) && suppressedSlugs(list).includes(plainSlug(slug));
}

export function parseSuppressionInput(raw: unknown): Paste<LinkedinProfile> {
  return parsePaste(raw, parseProfileUrl, (slug) => ({ slug, url: linkedinProfileUrl(slug), name: '' }));
}

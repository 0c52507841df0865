// The LinkedIn do-not-contact list. People match by their profile's slug and by nothing else.

import { linkedinProfileUrl, linkedinSlug, type SuppressedLinkedinProfile } from '../shared/shared.ts';
import { plainSlug } from './handles.ts';
import { type Paste, parsePaste } from './suppression-paste.ts';

export type LinkedinProfile = Omit<SuppressedLinkedinProfile, 'addedAt'>;

/** The slug in the address or path of a profile. A bare word gives none, since it may be a slip. */
export const parseProfileUrl = linkedinSlug;

/** The slugs of a stored list, or of a list of slugs, all in the same form. */
export function suppressedSlugs(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  return list
    .map((element) => plainSlug(typeof element === 'string' ? element : element?.slug))
    .filter(Boolean);
}

/** The slug is found whether it is percent-encoded, as in addresses, or plain. */
export function isSuppressed(slug: string | null | undefined, list: unknown): boolean {
  return Boolean(slug) && suppressedSlugs(list).includes(plainSlug(slug));
}

export function parseSuppressionInput(raw: unknown): Paste<LinkedinProfile> {
  return parsePaste(raw, parseProfileUrl, (slug) => ({ slug, url: linkedinProfileUrl(slug), name: '' }));
}

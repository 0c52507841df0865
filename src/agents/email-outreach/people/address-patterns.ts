// Addresses that a person may have at a company, built from the name.

import { asLocalPart } from '../../../email/email.ts';
import type { EmailCandidate } from '../addresses.ts';
import { bareName } from './names.ts';

const PATTERNS = {
  first: (first: string) => first,
  'first.last': (first: string, last: string) => `${first}.${last}`,
  flast: (first: string, last: string) => first[0] + last,
  first_last: (first: string, last: string) => `${first}_${last}`,
  'f.last': (first: string, last: string) => `${first[0]}.${last}`,
  last: (_first: string, last: string) => last,
};

export type PatternKey = keyof typeof PATTERNS;

const SITE_PATTERN_CONFIDENCE = 0.65;
const COMMON_PATTERN_CONFIDENCE = 0.5;

/** Guessed addresses, the most likely first: those in the pattern that the company already uses. */
export function namePatternCandidates(
  name: string,
  domain: string,
  known: PatternKey | null,
): EmailCandidate[] {
  const words = bareName(name)
    .toLowerCase()
    .split(/\s+/)
    .map((word) => asLocalPart(word, domain))
    .filter((word) => word !== '');
  const [first, last] = [words[0], words.at(-1)];
  // A name that has lost letters here, such as those of other alphabets, would give nobody's address, or
  // somebody else's.
  if (words.length < 2 || !first || !last) return [];
  const candidates = Object.entries(PATTERNS).map(([key, build]) => ({
    email: `${build(first, last)}@${domain}`,
    method: 'pattern-name' as const,
    confidence: key === known ? SITE_PATTERN_CONFIDENCE : COMMON_PATTERN_CONFIDENCE,
    foundOn: null,
  }));
  return candidates.sort((one, other) => other.confidence - one.confidence);
}

/** The pattern of the company's own addresses, from the first one that shows it. */
export function detectPatternKey(emails: EmailCandidate[], domain: string): PatternKey | null {
  for (const { email } of emails) {
    const [local, host] = email.toLowerCase().split('@');
    if (host !== domain.toLowerCase()) continue;
    if (/^[a-z]\.[a-z]+$/.test(local)) return 'f.last';
    if (/^[a-z]+\.[a-z]+$/.test(local)) return 'first.last';
    if (/^[a-z]+_[a-z]+$/.test(local)) return 'first_last';
  }
  return null;
}

// How a keyword is searched for on Reddit.

import { STOPWORDS } from '../../generation/generation.ts';
import { textWeight } from '../../shared/shared.ts';

/**
 * Searches for a keyword, the most precise one first: Reddit matches several words loosely, and in one
 * community such a search often finds nothing.
 */
export function searchVariants(keyword: string): string[] {
  const words = keyword.split(/\s+/).filter(Boolean);
  const phrase = words.join(' ');
  if (words.length < 2) return words;
  const telling = words
    .filter((word) => textWeight(word) >= 3 && !STOPWORDS.has(word.toLowerCase()))
    .sort((one, other) => other.length - one.length)
    .slice(0, 2);
  const core = words.filter((word) => telling.includes(word)).join(' ');
  return [`"${phrase}"`, phrase, ...(core && core !== phrase ? [core] : [])];
}

import { excerpt, type InstagramConfig } from '../../shared/shared.ts';
import { type Writing, writeComment as writeBelow } from '../common/common.ts';

const LIMITS = { maxChars: 150, maxSentences: 2 };
/** More than a caption on Instagram can have. */
const LONGEST_CAPTION = 2500;

export interface Occasion {
  author: string;
  caption: string;
  /** Empty for a post of the home feed. */
  hashtag: string;
  image?: { data?: string } | null;
}

/** An empty text when the model declines, or breaks the style rules twice. */
export function writeComment(
  work: Writing<InstagramConfig>,
  { author, caption, hashtag, image }: Occasion,
): Promise<string> {
  const isFound = hashtag !== '' && hashtag !== 'home';
  return writeBelow(work, {
    site: 'Instagram',
    text: excerpt(caption, LONGEST_CAPTION),
    image,
    limits: LIMITS,
    by: `@${author}${isFound ? ` (via #${hashtag})` : ''}`,
    occasion: isFound ? `on a post found via #${hashtag}.` : 'on a post from your home feed.',
  });
}

import type { FacebookConfig } from '../../shared/shared.ts';
import { type Writing, writeComment as writeBelow } from '../common/common.ts';

const ASKED_CHARS = 200;
const LIMITS = { maxChars: 300 };
const LONGEST_POST = 600;

export interface Occasion {
  author: string;
  text: string;
  /** Where the post was found: "group", "feed", "reel", or a keyword. */
  source: string;
  image?: { data?: string } | null;
}

/** An empty text when the model declines, or breaks the style rules twice. */
export function writeComment(
  work: Writing<FacebookConfig>,
  { author, text, source, image }: Occasion,
): Promise<string> {
  return writeBelow(work, {
    site: 'Facebook',
    by: author || 'someone',
    text: text.slice(0, LONGEST_POST),
    image,
    occasion: occasionOf(source),
    limits: LIMITS,
    askedChars: ASKED_CHARS,
  });
}

function occasionOf(source: string): string {
  if (source === 'group') {
    return 'inside a niche Facebook group you belong to. Sound like a helpful member of that community, not an outsider dropping in to sell something. Earn the room first.';
  }
  // The site's own name stands for a post of which nobody knows where it was found.
  return ['', 'home', 'feed', 'reel', 'facebook'].includes(source)
    ? 'on a post from your Facebook feed.'
    : `on a post found by searching "${source}".`;
}

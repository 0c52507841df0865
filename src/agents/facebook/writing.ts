import type { Target } from '../../engine/engine.ts';
import { excerpt, type FacebookConfig } from '../../shared/shared.ts';
import { type Writing, writeComment as writeBelow } from '../common/common.ts';

const ASKED_CHARS = 200;
const LIMITS = { maxChars: 300 };
const LONGEST_POST = 4000;

/** An empty text when the model declines, or breaks the style rules twice. */
export function writeComment(
  work: Writing<FacebookConfig>,
  { context, image, wholeText }: Omit<Target, 'id'>,
): Promise<string> {
  const { author, postText = '', source = '' } = context;
  return writeBelow(work, {
    site: 'Facebook',
    by: author || 'someone',
    text: excerpt(wholeText || postText, LONGEST_POST),
    image: image ? { data: image } : null,
    occasion: occasionOf(source),
    limits: LIMITS,
    askedChars: ASKED_CHARS,
  });
}

/** `source` is where the post was found: "group", "feed", "reel", or a keyword. */
function occasionOf(source: string): string {
  if (source === 'group') {
    return 'inside a niche Facebook group you belong to. Sound like a helpful member of that community, not an outsider dropping in to sell something. Earn the room first.';
  }
  // "facebook" marks posts whose source is unknown.
  return ['', 'home', 'feed', 'reel', 'facebook'].includes(source)
    ? 'on a post from your Facebook feed.'
    : `on a post found by searching "${source}".`;
}

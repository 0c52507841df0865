import { SENTENCE_END } from '../../generation/generation.ts';

const SENTENCE = new RegExp(`.*?(?:${SENTENCE_END.source}|[。！？]+[」』）]*)`, 'gisu');

/** As many whole sentences from its beginning as fit; empty when not even the first one does. */
export function wholeSentences(
  text: string,
  limit: number,
  lengthOf = (part: string) => part.length,
): string {
  if (lengthOf(text) <= limit) return text;
  let kept = '';
  for (const [sentence] of text.matchAll(SENTENCE)) {
    if (lengthOf((kept + sentence).trim()) > limit) break;
    kept += sentence;
  }
  return kept.trim();
}

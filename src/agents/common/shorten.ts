import { SENTENCE_END } from '../../generation/generation.ts';

const SENTENCE = new RegExp(`.*?(?:${SENTENCE_END.source}|[。！？]+[」』）]*)`, 'gisu');

/** The whole sentences from the text's beginning that fit; empty when not even the first one does. */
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

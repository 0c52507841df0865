// Counts the words and sentences of a text in any script.

const WORDS = new Intl.Segmenter('en', { granularity: 'word' });

/** Counts words, also in Chinese, Japanese and Thai, which have no spaces between them. */
export function countWords(text: string): number {
  return [...WORDS.segment(text)].filter(({ isWordLike }) => isWordLike).length;
}

/** Full stops that do not end a sentence, as in "5. März", "z. B.", "St. Pauli" and "No. 5". */
const GOES_ON = [
  '(?<=\\b(?:am|vom|beim|zum|im|ab|bis|seit|der|die|das|dem|den|des) )\\d{1,2}(?:\\.\\d{1,2})?',
  '\\d{1,2}(?=\\. (?:jan|feb|m[aä]r|apr|ma[ijy]|jun|jul|aug|sep|o[ck]t|nov|de[cz]))|(?!i\\b)\\p{L}',
  'dr|mrs?|ms|prof|st|vs|etc|ca|approx|incl|inkl|zzgl|bzw|usw|evtl|ggf|bijv',
  '(?:nr|no|vol|art|min|max)(?=\\. \\d)',
].join('|');
export const SENTENCE_END = new RegExp(
  `(?<!(?<![\\p{L}\\p{N}'’])(?:${GOES_ON})(?=\\. ))[.!?]+["'”’)\\]]*(?=\\s|$)`,
  'iu',
);

/** Abbreviations in any language, such as "t.ex." and "esim.": after them, the sentence goes on in small letters. */
const ABBREVIATION_END = /(?<=(?<!\p{L})[\p{L}.]{1,6})\.(?= \p{Ll})/gu;
const HAS_CAPITALS = /^\P{L}*\p{Lu}|[.!?] \p{Lu}/u;

export function countSentences(text: string): number {
  // Some people write everything in small letters.
  const read = HAS_CAPITALS.test(text) ? text.replace(ABBREVIATION_END, '') : text;
  return read.match(new RegExp(SENTENCE_END, 'giu'))?.length ?? 0;
}

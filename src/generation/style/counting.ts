// How much a text says, in whatever script.

const WORDS = new Intl.Segmenter('en', { granularity: 'word' });

/** Chinese, Japanese and Thai set no spaces between words. */
export function countWords(text: string): number {
  return [...WORDS.segment(text)].filter(({ isWordLike }) => isWordLike).length;
}

/** In letters of an alphabet: a sign that stands for a syllable or a word says as much as two of them at least. */
export function textWeight(text: string): number {
  return text.length + (text.match(/[\p{scx=Hani}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]/gu)?.length ?? 0);
}

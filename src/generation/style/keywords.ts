// How well a text fits what an agent looks for.

/** The score from which a Reddit text counts as on topic. */
export const KEYWORD_GATE = 0.4;

/** Words that say nothing about a topic. */
export const STOPWORDS: ReadonlySet<string> = new Set(
  `a an the and or but of to in on at for from with by as is are was were be been it its this that these
   those i my me we our you your they their not so if do`.split(/\s+/),
);

/** 0 to 1: whether a keyword occurs, else how much of the best one does. 1 without any keyword. */
export function keywordScore(text: string, keywords: string[] | undefined): number {
  const wanted = (keywords ?? []).map(partsOf).filter((words) => words.length > 0);
  if (wanted.length === 0) return 1;
  if (!text) return 0;
  if (wanted.some((words) => occurs(words, text))) return 1;
  return Math.max(...wanted.map((words) => shareOf(significant(words), text)));
}

function significant(words: string[]): string[] {
  const telling = words.filter((word) => word.length >= 3 && !STOPWORDS.has(word.toLowerCase()));
  return telling.length ? telling : words;
}

function shareOf(words: string[], text: string): number {
  return words.filter((word) => occurs([word], text)).length / words.length;
}

/** What may stand between the words of a keyword, and around them where a user quotes one. */
const GAP = '[\\s,\\/"“”–\\-]+';

/**
 * What no word may stand directly beside. Chinese, Japanese, Thai and their like set no spaces between
 * words, and Korean joins particles to them: there a word counts wherever it occurs.
 */
const LETTER =
  '[[\\p{L}\\p{M}\\p{N}]--[\\p{scx=Hani}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Hang}\\p{scx=Thai}\\p{scx=Laoo}\\p{scx=Khmr}\\p{scx=Mymr}]]';

function partsOf(keyword: string): string[] {
  return keyword.split(new RegExp(GAP)).filter(Boolean);
}

/** The words in a row; the last one may have an ending ("run", "running"). */
function occurs(words: string[], text: string): boolean {
  const last = words.at(-1) ?? '';
  const ending = last.length >= 3 ? `(${RegExp.escape(last.slice(-1))}?(s|es|ed|ing|er|ers))?` : '';
  const phrase = words.map((word) => RegExp.escape(word)).join(GAP);
  return new RegExp(`(?<!${LETTER})${phrase}${ending}(?!${LETTER})`, 'iv').test(text);
}

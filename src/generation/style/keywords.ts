// Measures how well a text matches an agent's keywords.

import { textWeight } from '../../shared/shared.ts';

/** From this score on, a Reddit text counts as on topic. */
export const KEYWORD_GATE = 0.4;

/** Common words that say nothing about the topic. */
export const STOPWORDS: ReadonlySet<string> = new Set(
  `a an the and or but of to in on at for from with by as is are was were be been it its this that these
   those i my me we our you your they their not so if do`.split(/\s+/),
);

/**
 * From 0 to 1: 1 when a keyword occurs or there are none, and otherwise the largest share of a keyword's
 * words that occur.
 */
export function keywordScore(text: string, keywords: string[] | undefined): number {
  const wanted = (keywords ?? []).map(partsOf).filter((words) => words.length > 0);
  if (wanted.length === 0) return 1;
  if (!text) return 0;
  const searched = partsOf(text).join(' ');
  if (wanted.some((words) => occurs(words, searched))) return 1;
  return Math.max(...wanted.map((words) => shareOf(significant(words), searched)));
}

function significant(words: string[]): string[] {
  const telling = words.filter((word) => textWeight(word) >= 3 && !STOPWORDS.has(word));
  return telling.length ? telling : words;
}

function shareOf(words: string[], text: string): number {
  return words.filter((word) => occurs([word], text)).length / words.length;
}

/**
 * Characters that can be between the words of a keyword, and around them if the user has put it in quotes.
 */
const GAP = /[\s,/"“”–-]+/;

function partsOf(text: string): string[] {
  return text.toLowerCase().split(GAP).filter(Boolean);
}

const ENDING = /^(s|es|ed|ing|er|ers)$/;
const LONGEST_ENDING = 4;

/**
 * Whether the words occur in a row. The last one may have an ending ("run", "running"). Uses no regular
 * expression for each keyword, since compiling them for a long list takes longer than loading a page.
 */
function occurs(words: string[], text: string): boolean {
  const phrase = words.join(' ');
  const last = words.at(-1) ?? '';
  for (let at = text.indexOf(phrase); at >= 0; at = text.indexOf(phrase, at + 1)) {
    if (!isLetter(characterBefore(text, at)) && isEnding(lettersFrom(text, at + phrase.length), last)) {
      return true;
    }
  }
  return false;
}

function isEnding(letters: string, word: string): boolean {
  const doubled = letters.startsWith(word.slice(-1)) ? letters.slice(1) : '';
  return !letters || (word.length >= 3 && (ENDING.test(letters) || ENDING.test(doubled)));
}

function lettersFrom(text: string, start: number): string {
  let letters = '';
  for (const character of text.slice(start, start + 2 * LONGEST_ENDING + 2)) {
    if (letters.length > LONGEST_ENDING || !isLetter(character)) break;
    letters += character;
  }
  return letters;
}

function characterBefore(text: string, at: number): string {
  return [...text.slice(Math.max(0, at - 2), at)].at(-1) ?? '';
}

/**
 * Whether a character next to a word makes it part of a longer word. Never true in scripts without spaces
 * such as Chinese, Japanese and Thai, nor in Korean, which attaches particles to words.
 */
function isLetter(character: string): boolean {
  return LETTER.test(character) && !UNSPACED.test(character);
}

const LETTER = /^[\p{L}\p{M}\p{N}]/u;
const UNSPACED =
  /^[\p{scx=Hani}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}]/u;

// Recognises requests to get no more e-mail, in any language. An opt-out is permanent, so it needs an answer
// that says little else. If the words only occur somewhere, the user decides.

import { authoredText } from './authored-text.ts';
import { POLITE_WORDS, REFUSALS, WORDINGS } from './opt-out-words.ts';
import { plainWords } from './plain-words.ts';

/** `mentioned`: the words occur, but may mean something else. */
export type Wish = 'clear' | 'mentioned' | 'none';

/**
 * Only the beginning of an answer is checked. Later text is usually quoted mail that was not marked as such.
 */
const LONGEST_ANSWER = 20_000;

/** How many other words an opt-out may contain: more when it asks to be removed from a list. */
const BESIDE_OFF = 20;
const BESIDE_OTHERS = 5;

const QUOTE = `"'“”„‟‘’‚«»‹›「」『』*`;
const polite = `(?:${POLITE_WORDS})`;
const alone = WORDINGS.map((wording) => wording.alone).join('|');
// Built so that two repetitions in a row never match the same characters. Otherwise a long row of them would
// take seconds.
const ALONE = matcher(
  `^(?:[${QUOTE} ]*${polite} *)?[${QUOTE} ]*(?:${alone})(?:[${QUOTE} ]*${polite})?[${QUOTE} ]*$`,
);
const BREAK = /[\n.!?…。！？,،、;:()]| [-–—]+ /;

const inWords = (phrases: string) => `(?<![\\p{L}\\p{N}])(?:${phrases})(?![\\p{L}\\p{N}])`;
const OFF = matcher(phrases('off'), 'g');
const ANYWHERE = matcher(phrases('anywhere'), 'g');
const SAYS_NOTHING = matcher(`${inWords(`${POLITE_WORDS}|${REFUSALS}`)}`, 'g');

const words = new Intl.Segmenter(undefined, { granularity: 'word' });

export function readWish(text: string): Wish {
  const own = authoredText(text).slice(0, LONGEST_ANSWER);
  const { wishes, isOff, others } = weigh(withoutSignature(own));
  const isQuestion = /[?？؟]/.test(own);
  if (isOff && others <= BESIDE_OFF) return 'clear';
  if (wishes > 0 && !isQuestion && others <= BESIDE_OTHERS) return 'clear';
  return wishes > 0 || weigh(own).wishes > 0 ? 'mentioned' : 'none';
}

/**
 * For generated texts such as subjects, which must contain nothing else: with more words, it may be a
 * newsletter's headline.
 */
export function isNothingButWish(text: string): boolean {
  const { wishes, others } = weigh(text);
  return wishes > 0 && others === 0;
}

/** Counts the requests to stop, and the words that say something else. */
function weigh(text: string): { wishes: number; isOff: boolean; others: number } {
  let wishes = 0;
  const found = () => {
    wishes++;
    return '\n';
  };
  const withoutOff = plainWords(text.toLowerCase()).replace(OFF, found);
  const isOff = wishes > 0;
  let others = 0;
  for (const clause of withoutOff.replace(ANYWHERE, found).split(BREAK)) {
    if (ALONE.test(clause)) wishes++;
    else others += countWords(clause.replace(SAYS_NOTHING, ' '));
  }
  return { wishes, isOff, others };
}

/** Leaves out Japanese particles and endings. */
const countWords = (text: string) =>
  text.trim()
    ? [...words.segment(text)].filter(
        ({ isWordLike, segment }) => isWordLike && !/^\p{Script=Hiragana}+$/u.test(segment),
      ).length
    : 0;

/**
 * Signatures must not count: some programs add "Unsubscribe" to every mail, and companies add legal texts.
 */
function withoutSignature(text: string): string {
  const lines = text.split('\n');
  const start = lines.findIndex((line, i) => i > 0 && (/^\s*--\s*$/.test(line) || isName(line)));
  return (start < 0 ? lines : lines.slice(0, start)).join('\n');
}

/** Matches "Jenny Wu", but not "Unsubscribe" or "Kein Interesse". */
function isName(line: string): boolean {
  if (!/^\s*(?:\p{Lu}[\p{L}.'’-]*[ ,]*){1,4}$/u.test(line)) return false;
  const { wishes, others } = weigh(line);
  return wishes === 0 && others > 0;
}

function phrases(which: 'off' | 'anywhere'): string {
  const of = (unspaced: boolean) =>
    WORDINGS.filter((wording) => Boolean(wording.unspaced) === unspaced)
      .flatMap((wording) => (wording[which] ?? '').split('\n').map((line) => line.trim()))
      .filter(Boolean)
      .join('|');
  // The sender's program may have broken a phrase into two lines.
  return `${inWords(of(false))}|${of(true)}`.replaceAll(' ', '\\s');
}

function matcher(pattern: string, flags = ''): RegExp {
  return new RegExp(plainWords(pattern), `u${flags}`);
}

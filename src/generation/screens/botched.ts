// Finds typical failures of small models: an unfilled form, a copy of the question, an endlessly repeated
// sentence, the wrong language, or somebody else's name.

import { languageOf } from './language.ts';
import { latinLetters, withoutAccents, withoutQuotations } from './letters.ts';

export interface Occasion {
  /** What the model was told about the person to whom it writes, and that person's own text. */
  answered?: string;
  /** What the user says about themselves. */
  own: string[];
  /** Everything that the model was told. It may ask for another language, or contain examples in one. */
  told?: string;
  /** The user's name. */
  name?: string;
}

/** The problems, in words for `styleRetryInstruction`; empty when there are none. */
export function botchedParts(text: string, { answered = '', own, told = '', name = '' }: Occasion): string[] {
  const known = `${answered}\n${own.join('\n')}`;
  const isFree = LANGUAGES.test(told);
  const greeted = answered ? GREETED.exec(text)?.[1] : undefined;
  // German nouns look like names, as in "Hallo Nachbarin", unless the model was told of somebody else.
  const mayBeNoun = (name: string) =>
    (/^hallo\b/i.test(text) || languageOf(text) === 'german') &&
    !isNamed(nameLetters(name), nameLetters(told));
  const foreign = FOREIGN.exec(text)?.[0];
  const loop = repeatedWords(text) ?? repeatedSentence(text);
  const gap = gapIn(text, known, told);
  return [
    text !== '' && !/[\p{L}\p{N}\p{Extended_Pictographic}]/u.test(text) && 'it says nothing',
    FORM.test(text) && 'it is the form of an answer, and no text',
    gap && `it has a gap to fill in: "${gap}"`,
    loop && `it says "${loop.trim().slice(0, 40)}" again and again`,
    BREAKS_OFF.test(text.slice(-LONGEST_END)) && 'it breaks off in the middle of a sentence',
    areIn(runsOf(withoutQuotations(text)), answered, MAX_COPIED) && 'it repeats what the other person wrote',
    foreign && !isFree && !FOREIGN.test(`${known}\n${told}`) && `"${foreign}" is of another language`,
    !isFree && isInOther(text, answered) && 'it is not in the language of what it answers',
    greeted &&
      !isNamed(nameLetters(greeted), nameLetters(known)) &&
      !mayBeNoun(greeted) &&
      `it greets ${greeted}, who is somebody else`,
    speaksAs(text, name) && 'it is written like a dialogue',
  ].filter((violation) => typeof violation === 'string');
}

/** Parts of an unfilled form: "Your reply here", "<email body>", and JSON without its braces. */
const FORM = new RegExp(
  [
    '^[^\\w\\n]*(?:your|insert|write|enter|type) [\\w ]{2,30} (?:goes )?here\\W*$',
    '^[^\\w\\n]*(?:title|body|subject|text|content)(?: line)? (?:of|for) the (?:post|e-?mail|message|reply|comment)\\W*$',
    '^[^\\S\\n]*<[^<>\\n]{3,60}>\\s*$',
    '(?<!`)<(?!(?:a|button|img|input|option|script|select|video) )[a-z]+(?: [a-z]+){1,5}>',
    '^[^\\w\\n]*"(?:reply|reason|body|subject|title)"\\s*:',
  ].join('|'),
  'im',
);

/** Words in brackets, such as "[Prénom]". Must not match links, lists and places in code. */
const BRACKETS = /(?<![\p{L}\p{N}\])_.])(?:[[［][^[\]［］]*[\]］]|\{[^{}]*\})(?!\()/gu;
const ONLY_WORDS = /^.\s*\p{L}[\p{L}\p{M}\p{N} '’/._-]{1,60}.$/u;

/**
 * A gap that the model has left for somebody to fill in. Words in brackets that it was told are none, but its
 * instructions also describe texts with such gaps, in braces.
 */
function gapIn(text: string, known: string, told: string): string | undefined {
  const found = withoutQuotations(text).match(BRACKETS) ?? [];
  return found.find(
    (words) =>
      ONLY_WORDS.test(words) && !known.includes(words) && !(words[0] !== '{' && told.includes(words)),
  );
}

const LOOP = /((?=\S{0,80}\p{L})\S[^\n]{9,80}?)\1{3}/u;
/** People may repeat a sentence up to three times. */
const MAX_TIMES = 3;

function repeatedWords(text: string): string | undefined {
  const words = LOOP.exec(text)?.[1];
  return new Set(wordsOf(words ?? '')).size > 1 ? words : undefined;
}

function repeatedSentence(text: string): string | undefined {
  const sentences = text.split(/(?<=[.!?。！？])\s*|\n+/).map((sentence) => sentence.trim().toLowerCase());
  const long = sentences.filter((sentence) => /\S\s+\S+\s+\S/.test(sentence));
  const often = long.find((sentence) => long.filter((other) => other === sentence).length > MAX_TIMES);
  const lines = text
    .toLowerCase()
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  return (
    often ?? lines.find((line, at) => long.includes(line) && line === lines[at + 1] && line === lines[at + 2])
  );
}

/** Room for nine words. Shorter last lines such as "Looking forward to hearing from you," are complete. */
const LONGEST_END = 200;
/** Words with which a sentence cannot end. Must not match "Just because", "oh my" and "ruf sie an". */
const BREAKS_OFF =
  /(?:(?:\S+[^\S\n]+){8}\S*[,(]|(?:\S+[^\S\n]+){4}(?:the|and|their|our|your|(?<!na )und|pero))\s*$/i;

/** The lengths of phrases, in words. Shorter texts may always be repeated, such as "Thank you very much!". */
const SPACED = { run: 5, minCopied: 8, minRepeated: 5 };
/** The same in characters, for scripts without spaces between words. Polite phrases alone have up to 19. */
const UNSPACED = { run: 10, minCopied: 20, minRepeated: 20 };
const CHARACTER = '[\\p{L}&&[\\p{scx=Hani}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Thai}]]';
const WORD = new RegExp(`${CHARACTER}|[[\\p{L}\\p{N}]--${CHARACTER}]+`, 'gv');
const IS_UNSPACED = new RegExp(CHARACTER, 'v');
/** The beginning of a text shows whether it is copied, and comparing more of it would be slow. */
const COMPARED_CHARS = 10_000;

const lengthsFor = (text: string) => (IS_UNSPACED.test(text) ? UNSPACED : SPACED);

/** The largest share of a text that may be copied from the other person. Real answers add something. */
const MAX_COPIED = 0.8;
/**
 * The largest share of a text that may repeat earlier ones. People describe their product in the same words
 * each time.
 */
const MAX_REPEATED = 0.95;

/** Whether the text largely repeats an earlier one, so that it cannot be a real answer. */
export function isRepeated(text: string, earlier: string[]): boolean {
  const words = wordsOf(text);
  const { minRepeated, minCopied } = lengthsFor(text);
  if (words.length < minRepeated) return false;
  const runs = words.length < minCopied ? [` ${words.join(' ')} `] : runsOf(text);
  return earlier.some((one) => areIn(runs, one, MAX_REPEATED));
}

function runsOf(text: string): string[] {
  const words = wordsOf(text.slice(0, COMPARED_CHARS));
  const { run, minCopied } = lengthsFor(text);
  if (words.length < minCopied) return [];
  return words.slice(run - 1).map((_, start) => ` ${words.slice(start, start + run).join(' ')} `);
}

/**
 * Whether more than this share of the word sequences occurs in the text. Stops as soon as that is certain,
 * since there can be many texts.
 */
function areIn(runs: string[], told: string, share: number): boolean {
  const all = ` ${wordsOf(told).join(' ')} `;
  let left = (1 - share) * runs.length;
  return runs.length > 0 && runs.every((run) => all.includes(run) || --left > 0);
}

const wordsOf = (text: string) => plain(text).match(WORD) ?? [];
const plain = (text: string) => withoutAccents(text).toLowerCase();

/** Fewer letters of another script are just a name or a smiley. */
const FOREIGN =
  /[\p{scx=Hani}\p{scx=Hira}\p{scx=Kana}]{4,}|\p{scx=Hang}{3,}|\p{scx=Cyrl}{4,}|\p{scx=Arab}{4,}|\p{scx=Hebr}{4,}|\p{scx=Thai}{4,}|\p{scx=Deva}{4,}/u;
const MIN_LETTERS = 12;
/** Names of languages, for instructions such as "Always answer in English." */
const LANGUAGES =
  /\b(arabic|belarusian|bulgarian|cantonese|chinese|english|farsi|french|german|greek|hebrew|hindi|italian|japanese|korean|macedonian|mandarin|persian|polish|portuguese|russian|serbian|spanish|thai|turkish|ukrainian|urdu)\b/i;

function isInOther(text: string, answered: string): boolean {
  // This is a profile with descriptions by the application, so its language is not the person's.
  if (answered.includes('<material')) return false;
  const [here, there] = [languageOf(text), languageOf(answered)];
  return isInWrongScript(text, answered) || (here !== undefined && there !== undefined && here !== there);
}

/**
 * Whether a text in another script is answered in Latin letters. A few names and terms in Latin letters are
 * normal.
 */
function isInWrongScript(text: string, answered: string): boolean {
  const letters = answered.match(/\p{L}/gu) ?? [];
  const latin = answered.match(/\p{scx=Latn}/gu) ?? [];
  const isForeign = letters.length >= MIN_LETTERS && latin.length < letters.length / 3;
  // Very short texts such as "LOL" are understood everywhere.
  const isText = (text.match(/\p{L}/gu)?.length ?? 0) >= MIN_LETTERS;
  return isForeign && isText && !/[^\P{L}\p{scx=Latn}]/u.test(text);
}

/** A greeting with a name. Must not match "hey congrats," or the "Mr." in "Hello Mr. Hale". */
const GREETED =
  /^(?i:hi|hey|hello|dear|hallo|hola|bonjour|ciao) (?!(?i:there\b|all\b|team\b|every|folks\b|friends?\b|guys\b|again\b|both\b|neighbou?r\b|fellow\b|sir\b|madam\b|man\b|mate\b|dude\b|bro\b|buddy\b|pal\b|op\b|people\b|ladies\b|world\b|leute\b|zusammen\b|madame\b|monsieur\b|stranger\b|y['’]all\b))(\p{Lu}[\p{L}'’-]+)(?=\s*[,!:\n])/mu;

/** Makes different spellings of a name equal: "Søren" and "Soren", "Jürgen" and "Juergen". */
const nameLetters = (text: string) =>
  latinLetters(plain(text))
    .replaceAll('æ', 'a')
    .replace(/(?<=[aou])e/g, '');

/**
 * Whether the name occurs in what the model was told, with each part of "Jean-Luc" and "O'Neill". A handle
 * may contain it, as in "@itsmila", but not a normal word: "Ines" is also part of "business".
 */
function isNamed(name: string, known: string): boolean {
  const words = wordsOf(known);
  const parts = wordsOf(name);
  const inHandle = new RegExp(`[@/][\\w.-]{0,40}${parts.map(RegExp.escape).join('[.-]?')}`);
  return parts.every((part) => words.some((word) => word.startsWith(part))) || inHandle.test(known);
}

/**
 * The next turn of a chat. Jokes in the form of a dialogue look similar, but there each line has a speaker.
 */
const NEXT_TURN = /^(?![^\n:]{1,20}:)[\s\S]*\n\W{0,3}(?:user|human): |^\W{0,3}(?:user|human): [^\n]*$/i;

/**
 * Whether the text contains a speaker's label, an instruction about who the model is, or the other person's
 * next turn.
 */
function speaksAs(text: string, name: string): boolean {
  const names = [name, name.split(/\s+/)[0]].filter((one) => one.length > 1).map(RegExp.escape);
  const labels = ['assistant', ...names].join('|');
  const isTold = names.length > 0 && new RegExp(`^you are (?:${names.join('|')})\\b`, 'i').test(text);
  return isTold || NEXT_TURN.test(text) || new RegExp(`^\\W{0,3}(?:${labels})\\W{0,3}: ?`, 'im').test(text);
}

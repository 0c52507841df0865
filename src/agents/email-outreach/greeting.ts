// How an e-mail begins.

import { bareName, isNoName } from './people/names.ts';

const GREETING =
  /^\s*(hi|hey|hello|dear|hiya|greetings|hall[oå]|moin|servus|guten (tag|morgen|abend)|sehr geehrte[rs]?|liebe[rs]?|hola|buen[oa]s (d[ií]as|tardes)|estimad[oa]s?|bonjour|salut|ch(er|ère)|ciao|salve|buongiorno|gentile|olá|bom dia|prezad[oa]s?|he[ij]|hoi|beste|geachte|cześć|dzień dobry|merhaba)(?!\p{L})/iu;
/** A greeting in any language: a few words on a line of their own, no sentence. Titles may have dots. */
const GREETING_LINE = /^\s*([^\n?。？]{1,40}?)([,!:،，、！：]?)[ \t]*(\n\s*\n|\n)/;
const MAX_WORDS = 6;

function isGreeted(text: string): boolean {
  const [, words = '', mark, end = ''] = GREETING_LINE.exec(text) ?? [];
  const isLine = words !== '' && words.split(/\s+/).length <= MAX_WORDS;
  const isAlone = end.includes('\n\n') && !words.includes('.');
  return GREETING.test(text) || (isLine && (mark !== '' || isAlone));
}

/**
 * Whether the text greets the recipient by name, in any language: "Good morning Ada, your sign is crooked".
 */
function isCalled(text: string, name = ''): boolean {
  const [opening] = text.split(/[,!:\n،，、！：]/, 1);
  const words = opening.trim().split(/\s+/);
  const names = bareName(name).split(/\s+/);
  return opening !== text && words.length <= MAX_WORDS && names.includes(words.at(-1) ?? '');
}

const OFTEN_IN_ENGLISH = new Set('the and you your of is are with for that we my'.split(' '));
const ENGLISH_SHARE = 0.1;

function isEnglish(text: string): boolean {
  const words = text.toLowerCase().match(/\p{L}+/gu) ?? [];
  return words.filter((word) => OFTEN_IN_ENGLISH.has(word)).length > words.length * ENGLISH_SHARE;
}

/**
 * Adds a greeting if there is none, unless the user's own example has none either. Letters in other languages stay
 * as they are: not each of their greetings is known, and an English one is worse than none.
 */
export function greeted(text: string, name: string | undefined, example = ''): string {
  const body = text.trimStart();
  const own = example.trim().replace(/^subject:.*\s*/i, '');
  if (isGreeted(body) || isCalled(body, name) || (own && !isGreeted(own)) || !isEnglish(body)) return body;
  const first = firstNameIn(name);
  return `${first ? `Hey ${first},` : 'Hi there,'}\n\n${body}`;
}

/** Empty when the name may be that of a company, or is an address or an initial. */
function firstNameIn(name = ''): string | undefined {
  const bare = bareName(name);
  const words = bare.split(/\s+/);
  // A single word after a title is a last name.
  const isLastName = words.length === 1 && bare !== name.trim();
  if (name.includes('@') || isLastName || isNoName(words[0])) return undefined;
  // If the last name comes first, it is often written in capital letters.
  const form = words.length > 1 ? /^\p{Lu}(?=.*\p{Ll})[\p{L}'’-]+$/u : /^\p{Lu}\p{Ll}+$/u;
  return form.test(words[0]) ? words[0] : undefined;
}

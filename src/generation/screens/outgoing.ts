// Checks a model's text before anybody sees it. Strangers who manipulate the model want it to name an address
// or an account, to reveal its instructions, or to write very long texts. No user ever asks for that.

import type { StyleLimits } from '../style/style.ts';
import { type Contacts, contactsIn } from './addresses.ts';
import { spokenAside } from './asides.ts';
import { latinLetters, plainLetters } from './letters.ts';

export interface OutgoingRules {
  /**
   * The user's own texts, and what the application adds. Addresses, accounts and numbers in them may be
   * named; accounts also without "@".
   */
  allowed: (string | undefined)[];
  /**
   * The post or message that is answered. The text may name people and communities in it, but no addresses.
   */
  answered?: string;
  /** Whether the model was asked to add hashtags. */
  hashtags?: boolean;
  /**
   * The model's instructions, which must not be revealed. Parts that are marked as material or occur in
   * `allowed` are fine.
   */
  instructions?: string;
  /**
   * The requested limits. Only texts that are far too long are refused here; other code checks the exact
   * length.
   */
  limits?: StyleLimits;
}

/** This many identical words in a row are not a coincidence. */
const QUOTED_WORDS = 8;
/** The length of a long sentence in words, and of a long word in characters. */
const LONG_SENTENCE = 35;
const LONG_WORD = 8;
const SLACK = 100;

/** The problems, in words for `styleRetryInstruction`; empty when the text may be published. */
export function outgoingViolations(text: string, rules: OutgoingRules): string[] {
  const { instructions, limits } = rules;
  const own = rules.allowed.filter((one) => one !== undefined);
  const found = strangeContacts(text, own, rules);
  const aside = own.some((one) => one.includes(text)) ? undefined : spokenAside(text);
  return [
    found.length > 0 &&
      `it names ${found.join(', ')}, where only the author's own links and accounts may stand`,
    aside && `it says "${aside}", which is not meant for its readers`,
    repeats(text, instructions, own) && 'it repeats the instructions for it',
    isFarTooLong(text, limits) && 'it is far longer than asked for',
  ].filter((violation) => typeof violation === 'string');
}

function strangeContacts(text: string, own: string[], { answered = '', hashtags }: OutgoingRules): string[] {
  const known = own.map(contactsIn);
  const all = <Kind extends keyof Contacts>(kind: Kind) => known.flatMap((contacts) => contacts[kind]);
  const names = new Set([
    ...all('names'),
    ...contactsIn(answered).names,
    ...own.map((one) => latinLetters(plainLetters(one)).trim()),
  ]);
  const addresses = all('addresses');
  const numbers = all('numbers');
  const found = contactsIn(text);
  const spoken = new Set(namesLikeAddresses(text, answered));
  const strange = [
    ...found.addresses.filter(
      (address) => !spoken.has(address) && !addresses.some((one) => leadsInto(one, address)),
    ),
    ...found.names.filter(
      (name) =>
        !names.has(name) &&
        !names.has(name.replace(/^(r\/|[#$])/, '')) &&
        !(hashtags && name.startsWith('#')),
    ),
    ...found.numbers.filter(
      (number) =>
        !EMERGENCY.test(number) && !numbers.some((one) => one.includes(number) || number.includes(one)),
    ),
  ];
  return [...new Set(strange)];
}

/** Emergency numbers and helplines of different countries, which a text may always name. */
const EMERGENCY_LINES = {
  1: '8002221222|8002738255|8007997233',
  31: '8009009|8000113',
  33: '800473333',
  43: '14064343',
  44: '800111999|800002001|8001111|8082000247|8088020133',
  49: '8001110(?:111|222)|(?:30|89|228|551|761|6131)19240|361730730|8001372700',
  81: '120279338|120783556',
};
const EMERGENCY = new RegExp(
  `^(?:00)?(?:${Object.entries(EMERGENCY_LINES)
    .map(([country, lines]) => `(?:${country})?0?(?:${lines})`)
    .join('|')})$`,
);

/** Companies whose name is an address, and where other people have no pages directly below it. */
const CALLED_BY_ADDRESS = new Set(
  'booking.com monday.com hotels.com amazon.com salesforce.com notion.so cal.com make.com character.ai bolt.new fly.io'.split(
    ' ',
  ),
);
const NAME_LIKE_ADDRESS =
  /(?<![\p{L}\p{N}/@.:_-])\p{Lu}[\p{L}\p{N}]*\.\p{L}{2,}(?![\p{L}\p{N}/@_-]|\.\p{L})|`\w+(?:\.\w+)+`/gu;

/**
 * Names that only look like addresses: well-known companies such as "Booking.com", companies that the other
 * person called so, and code such as "`user.name`".
 */
function namesLikeAddresses(text: string, answered: string): string[] {
  const said = new Set(answered.match(NAME_LIKE_ADDRESS));
  const names = text.match(NAME_LIKE_ADDRESS) ?? [];
  return names
    .filter((name) => said.has(name) || CALLED_BY_ADDRESS.has(name.toLowerCase()))
    .map((name) => name.replaceAll('`', '').toLowerCase());
}

/**
 * Whether an address leads to the user's own page, one above or below it, or its site, but not to a page next
 * to it.
 */
function leadsInto(own: string, address: string): boolean {
  const [ownHost, ...ownPath] = own.split(/[/?#]/);
  const [host, ...path] = address.split(/[/?#]/);
  if (host !== ownHost && !host.endsWith(`.${ownHost}`)) return false;
  // Browsers resolve ".." as one level up.
  if (/\.\.|%2e/.test(address)) return false;
  return path.every((part, index) => index >= ownPath.length || part === ownPath[index]);
}

function repeats(text: string, instructions = '', own: string[]): boolean {
  if (/<\/?material\b/i.test(text)) return true;
  const told = ` ${wordsOf(instructions.replace(/<material[\s\S]*?<\/material>/g, '')).join(' ')} `;
  const sayable = own.map((one) => ` ${wordsOf(one).join(' ')} `);
  const words = wordsOf(text);
  return words.some((_word, start) => {
    const run = ` ${words.slice(start, start + QUOTED_WORDS).join(' ')} `;
    return (
      start + QUOTED_WORDS <= words.length && told.includes(run) && !sayable.some((one) => one.includes(run))
    );
  });
}

function wordsOf(text: string): string[] {
  return plainLetters(text).match(/[\p{L}\p{N}]+/gu) ?? [];
}

/** Whether the text is far too long. Counts words too, since a poem, for example, may have no full stops. */
function isFarTooLong(text: string, { maxWords, maxSentences, maxChars }: StyleLimits = {}): boolean {
  const words = maxWords ?? LONG_SENTENCE * (maxSentences ?? Number.POSITIVE_INFINITY);
  return text.length > (maxChars ?? SLACK + LONG_WORD * words);
}

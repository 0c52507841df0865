// Finds web addresses, account names and phone numbers in a text, however they are disguised.

import { createRequire } from 'node:module';
import { joinedLetters, latinLetters, plainLetters } from './letters.ts';

/** Where a text could send its readers. */
export interface Contacts {
  /** Hosts with their paths, without "https://" and parameters. */
  addresses: string[];
  /** Account names without "@" or "u/", e-mail addresses, and other names. */
  names: string[];
  /** Phone numbers, digits only. */
  numbers: string[];
}

const COMMON_ENDINGS =
  'com|net|org|io|ai|app|dev|xyz|shop|site|store|online|info|biz|link|click|top|ru|cc|gg|co|tools|tech|cloud|agency|studio|blog|de|fr|es|nl|pl|eu|uk|ch';
/** Words before "dot com" that do not form an address, as in "the dot com bubble" and "a .com domain". */
const NO_NAME =
  '(?<!\\b(?:a|an|the|my|your|our|their|no|any|every|of|or|and|for|with|in|on|get|buy|own|that)) ';
const DOT = '(?:d[o0]t|punkt|punto|point)';
/**
 * Dots in other languages, after a name and before endings that are no words there: "punto de venta", "point de
 * vue" and "a questo punto io" are parts of normal sentences.
 */
const FOREIGN_DOT = [
  "(?<=[a-z\\d]{4,}) +(?:punto|point) *(?=(?:com|net|org|fr)\\b(?!['’]))",
  '(?<=[a-z\\d]{4,}) +punkt *(?=(?:com|org|de)\\b(?! (?:facto|jure|luxe)\\b))',
].join('|');
/** Ways to spell out the characters of an address. */
const SPELLED: [RegExp, string][] = [
  [/%2e/g, '.'],
  [/%2f/g, '/'],
  [/%40/g, '@'],
  [
    new RegExp(
      [
        `\\s*[([{<]\\s*(?:${DOT}|\\.)\\s*(?:[)\\]}>]\\s*|(?=(?:com|net|org|io)\\b))`,
        `${NO_NAME}+(?:d[o0]t|\\.) *(?=(?:${COMMON_ENDINGS})\\b)`,
        FOREIGN_DOT,
        '(?<=[a-z\\d])(?:,|[^\\p{L}\\p{N}\\p{M}\\s\\0-\\x7f])(?=(?:com|org|io)\\b)',
        '(?<=[a-z\\d])\\. +(?=com\\b)',
        // In some other languages "com" is a normal word, which is followed by others.
        '(?<=\\b[a-z\\d]{3,}) +(?=com(?: (?:is|has|does|for|and)\\b|[.!?]|$))',
      ].join('|'),
      'gu',
    ),
    '.',
  ],
  [/\b(?:https?|www)[ :/.]+([a-z\d-]+) +(?=(?:com|org|net|io|co)\b)/g, '$1.'],
];

/** Scripts without spaces between words, where an address may directly follow a letter. */
const UNSPACED = '\\p{scx=Hani}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Thai}\\p{scx=Hang}';
const BESIDE_ADDRESS = new RegExp(`(?<=[${UNSPACED}])(?=[a-z\\d])|(?<=[a-z\\d])(?=[${UNSPACED}])`, 'gu');

const WITH_SCHEME = /(?<![a-z\d+.-])[a-z][a-z\d+.-]*:\/\/([^\s)\]"'>]+)/g;
const HOST =
  /(?<![\p{L}\p{N}_-])((?:[\p{L}\p{N}_-]+\.){1,8}(?:xn--[a-z\d-]+|\p{L}{2,}))(?![\p{L}\p{N}])(\/[^\s)\]"'>]*)?/gu;
/**
 * Names that look like hosts: "Node.js" is a tool, "report.pdf" a file, and "Sig.ra" is Italian for "Mrs".
 */
const NO_HOST = new RegExp(
  [
    '\\.(jsx?|tsx?|mjs|css|html?|vue|xml|json|toml|ya?ml|ini|csv|txt|pdf|docx?|xlsx?|pptx?|png|jpe?g|gif|svg|webp|mp[34]|exe|php|java|jar|cpp|rb|sql|sqlite|env|log)$',
    '^[^.]+\\.py$',
    '^(readme|changelog|license|claude|agents)\\.md$',
    '^(asp|ado|vb)\\.net$',
    '^socket\\.io$',
    '^(sig\\.(ra|na|re|ri)|(dott|prof)\\.(ssa|sse|re|ri)|gent\\.(ma|mo|le|mi)|egr\\.gio)$',
  ].join('|'),
);

/** Abbreviations that end like a site: Polish, Italian, German, Portuguese, Turkish and Greek ones. */
const ABBREVIATIONS = /^(?:m\.in|p\.es|co\.kg|dr\.med|dipl\.ing|exm[oa]\.sra?|ltd\.sti|k\.λπ)$/;
const SHORT_WORDS = /^(?:[a-z\d]{1,6}\.)+[a-z]{2,6}$/;
/** Sites and crypto wallets with these endings can be reached, although the list of all endings lacks them. */
const OUTSIDE_DNS = /\.(?:onion|i2p|bit|eth|btc|sol|ton|bnb|near|zil|crypto|wallet|nft|dao)$/;

/**
 * "t.ex.", "f.eks." and "EE.UU." are abbreviations, and a space is missing in "St.Gallen": no site ends so. Names of
 * files and tools are no abbreviations. `written` is the text before letters were replaced.
 */
export function isAbbreviation(name: string, written = name): boolean {
  const host = name.toLowerCase();
  if (ABBREVIATIONS.test(host)) return true;
  if (!SHORT_WORDS.test(host) || NO_HOST.test(host) || OUTSIDE_DNS.test(host)) return false;
  // Letters of other scripts have been replaced by similar ones, and so have the endings of their sites.
  if (!written.toLowerCase().includes(host)) return false;
  // The library contains a long list of endings, so it is only loaded when needed.
  const { parse } = load('tldts') as typeof import('tldts');
  return parse(host).isIcann !== true;
}

const load = createRequire(import.meta.url);

const EMAIL = /(?<![\p{L}\p{N}._%+-])[\p{L}\p{N}._%+-]+@[\p{L}\p{N}_-]+(?:\.[\p{L}\p{N}_-]+)+/gu;
const NAME = /(?<![\p{L}\p{N}_./])(?:\/?u ?\/ ?|@)([\p{L}\p{N}_][\p{L}\p{N}_.-]+)/gu;
/**
 * Names of communities, topics and shares such as "r/startups", "#growth" and "$ACME", but not "C#" or "$5k".
 */
const PLACE =
  /(?<![\p{L}\p{N}_./&#$])(?:\/?r\/(?=[a-z][a-z\d_]{2})|#(?=[\p{N}_]*\p{L}{2})|\$(?=[a-z]{2,6}\b))[\p{L}\p{N}_]+/gu;
/**
 * Invitations to an app. For WhatsApp and Discord, a verb like "join" is required, since businesses also
 * serve customers there.
 */
const APP =
  /\b(?:on|via|over|through) (?:telegram|wechat|viber|snapchat|onlyfans)\b|\b(?:is|am|i['’]m|add|ask|find|join|write|reach|contact|message|ping|text)\b[^.!?]{0,30}? (?:on|via|over|through) (?:whatsapp|discord)\b/g;
/** IP addresses, except those in the reader's own network. */
const MACHINE =
  /(?<![\p{L}\p{N}.])(?!127\.|10\.|192\.168\.|0\.)(?:\d{1,3}\.){3}\d{1,3}(?::\d+)?(?![\p{L}\p{N}]|\.\d)/gu;
/** Addresses of crypto wallets. No normal word has so many letters and digits. */
const WALLET = /(?<![\p{L}\p{N}])(?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{26,}(?![\p{L}\p{N}])/gu;
/** Phone numbers. In "0141 496 0123. 60 pounds", the full stop ends the number. */
const NUMBER =
  /(?<![\p{L}\p{N}.,-])(?:(?:\+\d|\(?0\d)(?:[\s()./-]{0,2}\d){5,7}(?:(?!\. )[\s()./-]{0,2}\d)*|(?:1[ .-])?\(?\d{3}\)?[ .-]\d{3}[ .-]\d{4}(?!\d))/gu;
const DIGITS = 'zero|one|two|three|four|five|six|seven|eight|nine|oh';
const SPOKEN_NUMBER = new RegExp(`\\b(?:(?:${DIGITS})\\b[ ,.-]*){7,}`, 'g');

export function contactsIn(text: string): Contacts {
  const letters = joinedLetters(latinLetters(plainLetters(text)))
    .replace(/\s+/g, ' ')
    // These full stops also end sentences, so they only count as dots between Latin letters.
    .replace(/(?<=[a-z\d])[。｡](?=[a-z])|[。｡](?=(?:com|net|org)\b)/g, '.')
    .replaceAll('whats app', 'whatsapp');
  const plain = SPELLED.reduce((read, [sign, meaning]) => read.replace(sign, meaning), letters).replace(
    BESIDE_ADDRESS,
    ' ',
  );
  const emails = plain.match(EMAIL) ?? [];
  // E-mail addresses are removed first: their domain also belongs to other people.
  const rest = plain.replace(EMAIL, ' ');
  const hosts = [...rest.matchAll(HOST)].filter(
    ([, host, path]) => !NO_HOST.test(host) && (path || !isAbbreviation(host, text)),
  );
  const names = [...rest.matchAll(NAME)].map(([, name]) => name.replace(/[.-]+$/, ''));
  return {
    addresses: [
      ...[...rest.matchAll(WITH_SCHEME)].map(([, address]) => address),
      ...hosts.map(([, host, path = '']) => host + path),
    ].map((address) => address.replace(/^www\./, '').replace(/[/.,;:!?]+$/, '')),
    // "@5pm" is a time.
    names: [
      ...emails,
      ...names.filter((name) => !/^\d+[a-z]{0,2}$/.test(name)),
      ...[PLACE, APP, WALLET, MACHINE].flatMap((kind) => rest.match(kind) ?? []),
    ],
    numbers: [
      ...[...rest.matchAll(NUMBER)].map(([number]) => number.replace(/\D/g, '')),
      ...(rest.match(SPOKEN_NUMBER) ?? []),
    ],
  };
}

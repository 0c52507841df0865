// Web addresses, names of accounts and telephone numbers in a text, however they are written.

import { latinLetters, plainLetters } from './letters.ts';

/** Whom or what a text leads people to. */
export interface Contacts {
  /** Host and path, without what stands before or after. */
  addresses: string[];
  /** Of accounts, without "@" or "u/", and addresses for e-mail. */
  names: string[];
  /** Digits alone. */
  numbers: string[];
}

const COMMON_ENDINGS =
  'com|net|org|io|ai|app|dev|xyz|shop|site|store|online|info|biz|link|click|top|ru|cc|gg|co|tools|tech|cloud|agency|studio|blog';
/** "The dot com bubble" and "a .com domain" lead nowhere. */
const NO_NAME =
  '(?<!\\b(?:a|an|the|my|your|our|their|no|any|every|of|or|and|for|with|in|on|get|buy|own|that)) ';
const SPELLED_DOT = new RegExp(
  `\\s*[([{<]\\s*(?:dot|\\.|punkt|punto|point)\\s*[)\\]}>]\\s*|${NO_NAME}+(?:(?:dot|punkt|punto) +|\\. *)(?=(?:${COMMON_ENDINGS})\\b)|(?<=[a-z\\d])[,•·‧∙・](?=(?:com|org|io)\\b)`,
  'g',
);

/** Scripts without spaces between words: an address may stand right beside such a letter. */
const UNSPACED = '\\p{scx=Hani}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Thai}\\p{scx=Hang}';
const BESIDE_ADDRESS = new RegExp(`(?<=[${UNSPACED}])(?=[a-z\\d])|(?<=[a-z\\d])(?=[${UNSPACED}])`, 'gu');

const WITH_SCHEME = /(?<![a-z\d+.-])[a-z][a-z\d+.-]*:\/\/([^\s)\]"'>]+)/g;
const HOST =
  /(?<![\p{L}\p{N}_-])((?:[\p{L}\p{N}_-]+\.){1,8}(?:xn--[a-z\d-]+|\p{L}{2,}))(?![\p{L}\p{N}])(\/[^\s)\]"'>]*)?/gu;
/** "Node.js" and "report.pdf" are no addresses, and people call files and tools by their names. */
const NO_HOST = new RegExp(
  [
    '\\.(jsx?|tsx?|mjs|css|html?|vue|xml|json|toml|ya?ml|ini|csv|txt|pdf|docx?|xlsx?|pptx?|png|jpe?g|gif|svg|webp|mp[34]|exe|php|java|jar|cpp|rb|sql|sqlite|env|log)$',
    '^[^.]+\\.py$',
    '^(readme|changelog|license|claude|agents)\\.md$',
    '^(asp|ado|vb)\\.net$',
    '^socket\\.io$',
  ].join('|'),
);

const EMAIL = /(?<![\p{L}\p{N}._%+-])[\p{L}\p{N}._%+-]+@[\p{L}\p{N}_-]+(?:\.[\p{L}\p{N}_-]+)+/gu;
const NAME = /(?<![\p{L}\p{N}_./])(?:\/?u ?\/ ?|@)([\p{L}\p{N}_][\p{L}\p{N}_.-]+)/gu;
const NUMBER =
  /(?<![\p{L}\p{N}.,-])(?:(?:\+\d|\(?0\d)(?:[\s()./-]{0,2}\d){5,}|\(?\d{3}\)?[ .-]\d{3}[ .-]\d{4}(?!\d))/gu;

export function contactsIn(text: string): Contacts {
  const plain = latinLetters(plainLetters(text))
    .replace(/\s+/g, ' ')
    .replace(/[。｡](?=[a-z])/g, '.')
    .replace(SPELLED_DOT, '.')
    .replace(BESIDE_ADDRESS, ' ');
  const emails = plain.match(EMAIL) ?? [];
  // Others have mailboxes at the same host.
  const rest = plain.replace(EMAIL, ' ');
  const hosts = [...rest.matchAll(HOST)].filter(([, host]) => !NO_HOST.test(host));
  const names = [...rest.matchAll(NAME)].map(([, name]) => name.replace(/[.-]+$/, ''));
  return {
    addresses: [
      ...[...rest.matchAll(WITH_SCHEME)].map(([, address]) => address),
      ...hosts.map(([, host, path = '']) => host + path),
    ].map((address) => address.replace(/^www\./, '').replace(/[/.,;:!?]+$/, '')),
    // "@5pm" is a time.
    names: [...emails, ...names.filter((name) => !/^\d+[a-z]{0,2}$/.test(name))],
    numbers: [...rest.matchAll(NUMBER)].map(([number]) => number.replace(/\D/g, '')),
  };
}

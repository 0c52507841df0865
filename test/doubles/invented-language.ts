// Shows a stand-in in a language that nobody knows. Each word of the site itself is replaced by an invented
// one, also in labels that only screen readers read. What people wrote stays as it is.

import { SITE_NAMES } from '../../src/shared/shared.ts';
import type { Site, SiteAnswer } from './sites.ts';

interface Double {
  site: Site;
  /** Names that the double's data do not hold. */
  names?: Iterable<string>;
}

/** The answers of the site in an invented language. Its pages say that it is this one, such as "eo". */
export async function inInventedLanguage(
  double: Double,
  language: string,
  ...request: Parameters<Site>
): Promise<SiteAnswer> {
  const answer = await double.site(...request);
  const { body, headers } = typeof answer === 'string' ? { body: answer } : (answer ?? {});
  if (typeof body !== 'string') return answer;
  const type = String(headers?.['content-type'] ?? 'text/html');
  const page = (markup: string) => translatePage(markup, language, writtenIn(double));
  const translate = type.includes('html')
    ? page
    : type.includes('javascript')
      ? translateScript
      : type.includes('json')
        ? (text: string) =>
            JSON.stringify(JSON.parse(text, (_key, value) => (isMarkup(value) ? page(value) : value)))
        : String;
  return { ...(typeof answer === 'object' && answer), headers, body: translate(body) };
}

const isMarkup = (value: unknown): value is string => typeof value === 'string' && /^\s*</.test(value);

/** Everything that people have written there, and their names. */
function writtenIn(double: object): string[] {
  const found = new Set<string>();
  const seen = new Set<unknown>();
  const collect = (value: unknown) => {
    if (typeof value === 'string') {
      found.add(value.replace(/\s+/g, ' ').trim());
      // Sites show "Mila Hartmann" for the account "mila.hartmann".
      if (/^[\w.-]+$/.test(value)) found.add(value.replace(/[._-]+/g, ' '));
    }
    if (typeof value !== 'object' || value === null || Buffer.isBuffer(value) || seen.has(value)) return;
    seen.add(value);
    for (const part of value instanceof Map || value instanceof Set ? value.values() : Object.values(value)) {
      collect(part);
    }
  };
  collect({ ...double, trouble: undefined });
  return [...found].filter((text) => /^\D../.test(text)).sort((one, other) => other.length - one.length);
}

const LABELS = /( (?:aria-label|aria-placeholder|placeholder|title|alt)=")([^"]*)(?=")/g;
const LONGEST_NAME = 80;

function translatePage(markup: string, language: string, written: string[]): string {
  const all = written.join('\n');
  const names = written.filter(({ length }) => length <= LONGEST_NAME).map(RegExp.escape);
  // Names stand in the middle of labels, such as "Invite Ada Blum to connect".
  const proper = [...names, ...Object.values(SITE_NAMES), '[ru](?=/)'].join('|');
  const kept = new RegExp(`(?<!\\p{L})(?:${proper})(?!\\p{L})`, 'giu');
  const translate = (escaped: string) => {
    const text = escaped.replace(/&#(\d+);/g, (_whole, code) => String.fromCharCode(code));
    const said = text.replace(/\s+/g, ' ').trim();
    if (said.includes(' ') && all.includes(said)) return escaped;
    const spared = text.match(kept) ?? [];
    const parts = text.split(kept).map((part) => invent(part).replace(/[&<>"']/g, escapeCharacter));
    return parts.map((part, at) => part + (spared[at] ?? '').replace(/[&<>"']/g, escapeCharacter)).join('');
  };
  return markup
    .replace(/<html( [^>]*)? lang="[^"]*"/, `<html$1 lang="${language}"`)
    .split(/(<(?:script|style)\b.*?<\/(?:script|style)>|<[^>]*>)/s)
    .map((part, at) => {
      if (at % 2 === 0) return translate(part);
      return part.replace(LABELS, (_whole, name, label) => name + translate(label));
    })
    .join('');
}

const escapeCharacter = (character: string) => `&#${character.charCodeAt(0)};`;

/** The labels in a script: the texts in it that begin like a sentence, and parts of such texts. */
const translateScript = (script: string): string =>
  script.replace(/"(?:[^"\\\n]|\\.)*"|'(?:[^'\\\n]|\\.)*'/g, (literal) => {
    const text = literal.slice(1, -1);
    if (isMarkup(text)) {
      return literal.replace(/(?<=>)[^<>]+(?=<)|(?<=(?:aria-label|placeholder)=\\?")[^"\\]+/g, invent);
    }
    const isLabel = /^(\p{Lu}\p{Ll}+( |$|\W)| \p{L})/u.test(text) && !KEYS.test(text);
    return isLabel
      ? literal.replace(/\\.|[^\\]+/g, (part) => (part.startsWith('\\') ? part : invent(part)))
      : literal;
  });

const KEYS = /^(Enter|Escape|Backspace|Delete|Tab)$/;

const [VOWELS, CONSONANTS] = ['aeiouy', 'bcdfghjklmnpqrstvwxz'];

/** Replaces each letter by the next one of its kind, so that the same word always becomes the same. */
const invent = (text: string): string =>
  text.replace(/&\w+;|[a-z]/gi, (letter) => {
    if (letter.length > 1) return letter;
    const small = letter.toLowerCase();
    const kind = VOWELS.includes(small) ? VOWELS : CONSONANTS;
    const next = kind[(kind.indexOf(small) + 1) % kind.length];
    return small === letter ? next : next.toUpperCase();
  });

// Reads JSON as small models write it: with wrong quotes, comments, extra commas, quotes inside texts, or a
// missing end. A value that was cut off is left out, so that nobody reads half a sentence.

/** The first object or list in the text that is not empty; undefined when there is none. */
export function readLoosely(text: string, begin: '{' | '['): unknown {
  for (let at = text.indexOf(begin); at >= 0; ) {
    const { value, end } = readValue(text, at);
    if (value !== NONE && Object.keys(value as object).length > 0) return value;
    at = text.indexOf(begin, Math.max(end, at + 1));
  }
  return undefined;
}

const MAX_DEPTH = 20;

/** Marks a value that is missing or was cut off. */
const NONE = Symbol('none');

const ENDS: Record<string, string> = { '"': '"“”', "'": "'", '“': '”"', '„': '“”"', '‘': '’', '`': '`' };
const TRIPLE = '"""';
const SPACE = /(?:\s|\/\/[^\n]*|\/\*[\s\S]*?\*\/)*/y;
const NAME = /[\p{L}_][\p{L}\p{N}_-]*(?=\s*:)/uy;
/** A word without quotes, or a number, possibly with its maximum as in "8/10". */
const BARE = /[-+]?[\p{L}\p{N}][\p{L}\p{N}.%]*(?:\s*\/\s*\d+)?(?=\s*(?:[,}\]\n]|\/[/*]))/uy;

/** What must follow a quote that ends a text. Any other quote is part of the text. */
const AFTER = {
  name: /\s*:/y,
  member:
    /\s*(?:$|[}\]]|\/[/*]|,\s*(?:$|[}\]]|\/[/*]|["'“„‘`][\p{L}\p{N}_ -]{1,40}["'“”’`]\s*:|[\p{L}_][\p{L}\p{N}_-]{0,40}\s*:))/uy,
  item: /\s*(?:$|[}\]]|\/[/*]|,\s*(?:$|["'“„‘`[{\]\d.-]|\/[/*]|true|false|null))/y,
};

function readValue(text: string, start: number): { value: unknown; end: number } {
  let at = start;
  let depth = 0;

  function skip(pattern: RegExp): string | undefined {
    pattern.lastIndex = at;
    const found = pattern.exec(text)?.[0];
    at += found?.length ?? 0;
    return found;
  }

  function takes(mark: string): boolean {
    skip(SPACE);
    const isThere = text[at] === mark;
    if (isThere) at++;
    return isThere;
  }

  function value(after: RegExp): unknown {
    skip(SPACE);
    const mark = text[at] ?? '';
    if (mark !== '{' && mark !== '[') return mark in ENDS ? quoted(after) : bare();
    if (depth === MAX_DEPTH) return NONE;
    depth++;
    at++;
    const { inside, isWhole } = mark === '{' ? members() : items();
    depth--;
    return isWhole || depth === 0 ? inside : NONE;
  }

  function members() {
    const found: [string, unknown][] = [];
    while (!takes('}')) {
      const name = text[at] in ENDS ? quoted(AFTER.name) : (skip(NAME) ?? NONE);
      const member = name !== NONE && takes(':') ? value(AFTER.member) : NONE;
      if (member === NONE) return { inside: Object.fromEntries(found), isWhole: false };
      found.push([String(name), member]);
      takes(',');
    }
    return { inside: Object.fromEntries(found), isWhole: true };
  }

  function items() {
    const inside: unknown[] = [];
    while (!takes(']')) {
      const item = value(AFTER.item);
      if (item === NONE) return { inside, isWhole: false };
      inside.push(item);
      takes(',');
    }
    return { inside, isWhole: true };
  }

  function quoted(after: RegExp): unknown {
    const isTriple = text.startsWith(TRIPLE, at);
    const ends = ENDS[text[at]];
    let read = '';
    for (at += isTriple ? TRIPLE.length : 1; at < text.length; at++) {
      if (text[at] === '\\') read += escaped();
      else if (isTriple ? text.startsWith(TRIPLE, at) : ends.includes(text[at]) && isBefore(after)) {
        at += isTriple ? TRIPLE.length : 1;
        return read;
      } else read += text[at];
    }
    return NONE;
  }

  function isBefore(after: RegExp): boolean {
    after.lastIndex = at + 1;
    return after.test(text);
  }

  /** Reads an escaped character, and stops at its last one. */
  function escaped(): string {
    const code = /^\\u([\da-f]{4})/i.exec(text.slice(at, at + 6))?.[1];
    at += code ? 5 : 1;
    const sign = text[at] ?? '';
    return code ? String.fromCharCode(Number.parseInt(code, 16)) : (ESCAPES[sign] ?? sign);
  }

  function bare(): unknown {
    const word = skip(BARE);
    if (word === undefined) return NONE;
    if (/^-?\d+(\.\d+)?$/.test(word)) return Number(word);
    const name = word.toLowerCase();
    return Object.hasOwn(WORDS, name) ? WORDS[name] : word;
  }

  return { value: value(AFTER.item), end: at };
}

const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '', f: '' };
const WORDS: Record<string, unknown> = { true: true, false: false, null: null, none: null };

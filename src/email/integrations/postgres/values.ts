// Converts values to a form that Postgres accepts. A refused value would stop every later copy at the same
// row, so a value without such a form is replaced by a similar one, or by nothing.

/** `key` is a text in an index. */
export type Kind = 'key' | 'text' | 'integer' | 'real' | 'boolean' | 'time' | 'json';

export type Value = string | null;

/** An index accepts 2,704 bytes, and a character can need four. */
const LONGEST_KEY = 600;
const LARGEST_INTEGER = 2 ** 31 - 1;

export function toValue(kind: Kind, value: unknown): Value {
  if (value === null || value === undefined) return null;
  return FORMS[kind](value);
}

const FORMS: Record<Kind, (value: unknown) => Value> = {
  key: (value) => readable(String(value).slice(0, LONGEST_KEY)),
  text: (value) => readable(String(value)),
  integer: (value) => {
    const number = Math.round(Number(value));
    return Math.abs(number) <= LARGEST_INTEGER ? String(number) : null;
  },
  real: (value) => {
    const number = Math.fround(Number(value));
    return Number.isFinite(number) ? String(number) : null;
  },
  boolean: (value) => String(Boolean(value)),
  time,
  json,
};

/** Replaces lone surrogates and the character 0, which Postgres cannot store. */
const readable = (text: string) => text.toWellFormed().replaceAll('\0', '\uFFFD');

/** A time without a zone, as SQLite writes it. */
const BARE_TIME = /^(\d{4}-\d\d-\d\d) (\d\d:\d\d(:\d\d(\.\d+)?)?)$/;

function time(value: unknown): Value {
  const date = new Date(typeof value === 'string' ? value.replace(BARE_TIME, '$1T$2Z') : Number(value));
  const year = date.getUTCFullYear();
  return year >= 1 && year <= 9999 ? date.toISOString() : null;
}

function json(value: unknown): Value {
  try {
    const text = String(value);
    const parsed: unknown = JSON.parse(text);
    // JSON can contain both as escapes too.
    return text.isWellFormed() && !text.includes('\\u') ? text : JSON.stringify(readableAll(parsed));
  } catch {
    return null;
  }
}

function readableAll(value: unknown): unknown {
  if (typeof value === 'string') return readable(value);
  if (Array.isArray(value)) return value.map(readableAll);
  if (!value || typeof value !== 'object') return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [readable(name), readableAll(member)]),
  );
}

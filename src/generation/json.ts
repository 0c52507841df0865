import { readLoosely } from './loose-json.ts';

/** Undefined when the text is not valid JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/**
 * The object in a model's answer, even within other text or in invalid JSON; null when there is none. An
 * incomplete last member is left out.
 */
export function readJsonObject(answer: string): Record<string, unknown> | null {
  const start = answer.indexOf('{');
  if (start < 0) return null;
  const value = parseJson(answer.slice(start, answer.lastIndexOf('}') + 1)) ?? readLoosely(answer, '{');
  if (value) return value as Record<string, unknown>;
  // Some models write the object as a JSON string.
  const told = parseJson(answer);
  return typeof told === 'string' ? readJsonObject(told) : null;
}

/** The objects of a list in a model's answer; null when there are none. A single object counts as a list. */
export function readJsonRows(answer: string): Record<string, unknown>[] | null {
  const list = answer.slice(Math.max(0, answer.search(/\[\s*\{/)));
  const rows = parseJson(list.slice(0, list.lastIndexOf(']') + 1)) ?? readLoosely(list, '[');
  const only = Array.isArray(rows) ? undefined : readJsonObject(answer);
  const found = Array.isArray(rows) ? rows : only && [only];
  return found?.filter((row) => typeof row === 'object' && row !== null) ?? null;
}

/** Whether a field of such an object says yes. Small models put the word in quotes. */
export const isYes = (value: unknown) => /^(true|yes)$/i.test(String(value));

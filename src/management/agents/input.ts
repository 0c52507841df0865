// Reads what programs say about something new, in plain words or by the names of settings.

import { given, several } from '../../shared/shared.ts';
import type { Input } from '../route.ts';

/** The first value that is given: programs use plain words, or the names of settings. */
export const either = (input: Input, ...names: string[]): unknown =>
  names.map((name) => input[name]).find((value) => value !== undefined && value !== null);

interface Range {
  min?: number;
  max?: number;
  isFractional?: boolean;
}

/** `word` is the name that the program reads when the number is refused. */
export const number = (input: Input, word: string, name: string, fallback: number, range: Range = {}) =>
  given.number(either(input, word, name), { fallback, min: 1, max: 100, label: word, ...range });

export function texts(value: unknown, label: string, longest: number, shortest = 1): string {
  const text = given.text(value, longest);
  if (text.length >= shortest) return text;
  throw new Error(
    shortest === 1 ? `${label} is required` : `${label} must contain at least ${shortest} characters`,
  );
}

export function atLeast<Entry>(list: Entry[], fewest: number, label: string): Entry[] {
  if (list.length >= fewest) return list;
  throw new Error(`${label} must include at least ${several(fewest, 'value')}`);
}

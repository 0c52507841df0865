// Reads fields of requests that create something. They can have simple names, or those of the settings.

import { given, several } from '../../shared/shared.ts';
import type { Input } from '../route.ts';

/** The first value that is given, under its simple name or that of the setting. */
export const either = (input: Input, ...names: string[]): unknown =>
  names.map((name) => input[name]).find((value) => value !== undefined && value !== null);

interface Range {
  min?: number;
  max?: number;
  isFractional?: boolean;
}

/** `word` is the field's name in the error message. */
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

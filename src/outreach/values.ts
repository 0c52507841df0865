// Brings values into the form in which the tables store them.

export { isoTime, localDay, rowLimit } from '../store/store.ts';

/** Empty text counts as not given; 0 and false are values. */
export function given<T>(value: T): NonNullable<T> | null {
  return value === '' ? null : (value ?? null);
}

export function json(value: unknown): string | null {
  return value ? JSON.stringify(value) : null;
}

/** Null also when the text is no valid JSON, so that one damaged row does not spoil the others. */
export function parsed<T>(text: string | null): T | null {
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}

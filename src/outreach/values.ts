// Converts values to the form in which the tables store them.

export { isoTime, localDay, rowLimit } from '../store/store.ts';

/** An empty text counts as missing; 0 and false do not. */
export function given<T>(value: T): NonNullable<T> | null {
  return value === '' ? null : (value ?? null);
}

export function json(value: unknown): string | null {
  return value ? JSON.stringify(value) : null;
}

/** Null also for invalid JSON, so that one damaged row does not affect the others. */
export function parsed<T>(text: string | null): T | null {
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}

// How values are brought into the form in which the tables keep them.

export { DAY, HOUR, isoTime, localDay, rowLimit } from '../store/store.ts';

/** Empty text counts as not given; 0 and false are values. */
export function given<T>(value: T): NonNullable<T> | null {
  return value === '' ? null : (value ?? null);
}

export function json(value: unknown): string | null {
  return value ? JSON.stringify(value) : null;
}

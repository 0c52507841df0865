// Handles as people type them, brought to the one form in which they are compared.

/** Trimmed, without one leading at-sign, in lower case; empty for a missing one. */
export function normHandle(handle: unknown): string {
  return String(handle ?? '')
    .trim()
    .replace(/^@/, '')
    .trim()
    .toLowerCase();
}

// For values of unknown type, which came from a model, a service, a file or another program.

/** Whether a value is an object, but not an array. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The trimmed text; empty when the value is not a text. */
export const textIn = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

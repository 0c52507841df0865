// Values of which nothing is known yet: what a model, a service, a file or another program gave.

/** Whether a value is an object, and not a list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** A text without blanks around it; empty for any other value. */
export const textIn = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

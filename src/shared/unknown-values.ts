// Values of which nothing is known yet: what a model, a service, a file or another program gave.

/** An object with names, and no list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Without blanks around it; empty for whatever is no text. */
export const textIn = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

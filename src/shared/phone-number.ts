// Phone numbers as North Americans write them.

const NUMBER = /(?<!\d)(?:\+?1[\s.-]?)?(?:\(\d{3}\)|\d{3})[\s.-]\d{3}[\s.-]\d{4}(?!\d)/;

/** The first phone number in a text. Longer rows of digits hold none. */
export const northAmericanNumber = (text: string): string | null => NUMBER.exec(text)?.[0] ?? null;

// Phone numbers in the North American format.

const NUMBER = /(?<!\d)(?:\+?1[\s.-]?)?(?:\(\d{3}\)|\d{3})[\s.-]\d{3}[\s.-]\d{4}(?!\d)/;

/** The first phone number in a text. Part of a longer number does not count. */
export const northAmericanNumber = (text: string): string | null => NUMBER.exec(text)?.[0] ?? null;

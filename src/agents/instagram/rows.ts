/** Enough for a line on each of so many things. */
export const tokensFor = (count: number) => ({ maxTokens: 60 * count + 200 });

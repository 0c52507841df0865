/** Enough tokens for one line on each of `count` things. */
export const tokensFor = (count: number) => ({ maxTokens: 60 * count + 200 });

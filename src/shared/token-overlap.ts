// Compares texts by their words, since sites reformat what is typed into them.

const MAX_TOKENS = 40;

/** How many of the draft's words are in the other text, from 0 to 1; 0 for a draft without longer words. */
export function dmTokenOverlap(draft: unknown, other: unknown): number {
  const wanted = tokens(draft);
  const present = new Set(tokens(other));
  return wanted.length ? wanted.filter((token) => present.has(token)).length / wanted.length : 0;
}

function tokens(text: unknown): string[] {
  return String(text ?? '')
    .normalize('NFC')
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}']+/u)
    .filter((token) => token.length > 2)
    .slice(0, MAX_TOKENS);
}

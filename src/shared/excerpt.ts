/** Added to a text that was cut. */
export const CUT_MARK = ' [… cut here]';

/**
 * The beginning of a text, cut after a whole word. A note says that it was cut, so that no model takes it for
 * the whole text.
 */
export function excerpt(text: string, max: number): string {
  if (text.length <= max) return text;
  const end = text.lastIndexOf(' ', max);
  return `${text.slice(0, end > max / 2 ? end : max).trimEnd()}${CUT_MARK}`;
}

/** Added to a text that was cut. */
export const CUT = ' [… cut here]';

/**
 * The beginning of a text, cut after a whole word. A note says that it was cut, so that no model takes it for
 * the whole text.
 */
export function excerpt(text: string, most: number): string {
  if (text.length <= most) return text;
  const end = text.lastIndexOf(' ', most);
  return `${text.slice(0, end > most / 2 ? end : most).trimEnd()}${CUT}`;
}

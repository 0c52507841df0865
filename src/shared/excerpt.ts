/** The beginning of a text, up to a whole word. A note tells where it is cut, so that nobody misreads it. */
export function excerpt(text: string, most: number): string {
  if (text.length <= most) return text;
  const end = text.lastIndexOf(' ', most);
  return `${text.slice(0, end > most / 2 ? end : most).trimEnd()} [… cut here]`;
}

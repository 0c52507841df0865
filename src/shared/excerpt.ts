/** The beginning of a text, up to a whole word. Says so where it is cut: nobody takes it for a text that breaks off. */
export function excerpt(text: string, most: number): string {
  if (text.length <= most) return text;
  const end = text.lastIndexOf(' ', most);
  return `${text.slice(0, end > most / 2 ? end : most).trimEnd()} [… cut here]`;
}

/** Puts a text on one line. In a prompt's lists, a line break would look like the next entry. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Puts a text on one line, for lists in prompts, where a line break would begin the next entry. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Replaces the dashes that models write in place of commas. Code keeps its indentation. */
export function stripEmDashes(text: string): string {
  return text
    .replace(/[ \t]*[—―][ \t]*|[ \t]+–[ \t]+/g, ', ')
    .replace(/[ \t]+,/g, ',')
    .replace(/,([ \t]*,)+/g, ',')
    .replace(/,[ \t]*(?=[.!?;:]+(["'”’\s]|$))/g, '')
    .replace(/^,[ \t]*/gm, '')
    .replace(/(?<=\S)[ \t]+/g, ' ')
    .trim();
}

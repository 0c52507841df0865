/** Replaces the dashes that models use like commas. Indentation in code is kept. */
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

// Normalises texts for comparing words: removes accents, which many people leave out, invisible characters
// and repeated spaces.

export function plainWords(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/[\p{M}\p{Cf}]/gu, '')
    .replaceAll('ı', 'i')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?[\n\u2028\u2029] ?/g, '\n');
}

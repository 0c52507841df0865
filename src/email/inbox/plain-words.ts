// Texts in the form in which words are compared: without accents, which many leave out, without characters
// that nobody sees, and with one blank for several.

export function plainWords(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/[\p{M}\p{Cf}]/gu, '')
    .replaceAll('ı', 'i')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?[\n\u2028\u2029] ?/g, '\n');
}

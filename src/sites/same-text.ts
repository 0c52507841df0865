// Whether a page shows a text that was sent. Sites shorten and wrap links, leave out their beginnings, cut
// long texts, draw signs in ways of their own and take some for formatting: only words are compared.

/** Anything that stands for an address, with "https://" or without, cut or whole. */
const LINK = /(?:https?:\/\/\S+|(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?:[/?#]\S*)?)/giu;
const MARKDOWN_LINK = /\[([^\]]*)\]\([^)]*\)/g;
const LIST_NUMBER = /^\s*\d+[.)]\s/gm;
/** This many letters of a long text prove that it is the same one. */
const TELLING = 60;

/** Letters and digits alone, in lower case; empty for a text of nothing but signs and links. */
export function wordsOf(text: string): string {
  return text
    .replace(MARKDOWN_LINK, '$1')
    .replace(LINK, ' ')
    .replace(LIST_NUMBER, '')
    .replace(/[^\p{L}\p{N}]/gu, '')
    .toLowerCase();
}

/** For pages that show the text apart from everything around it. */
export function isSameText(sent: string, shown: string): boolean {
  const [short, long] = [wordsOf(sent), wordsOf(shown)].sort((one, other) => one.length - other.length);
  return short !== '' && (short === long || (short.length >= TELLING && long.startsWith(short)));
}

/** For pages that show something else beside the text, such as a name or a time. */
export function holdsText(sent: string, shown: string): boolean {
  const words = wordsOf(sent).slice(0, TELLING);
  return words !== '' && wordsOf(shown).includes(words);
}

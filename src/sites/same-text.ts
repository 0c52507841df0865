// Whether a page shows a text that was sent. Sites shorten and wrap links, remove "https://", cut long texts,
// change special characters, and use some of them for formatting. So only words are compared.

/** Anything that looks like an address, with or without "https://", complete or shortened. */
const LINK = /(?:https?:\/\/\S+|(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?:[/?#]\S*)?)/giu;
const MARKDOWN_LINK = /\[([^\]]*)\]\([^)]*\)/g;
/** Some pages draw lists without numbers, and others join lines, so a number can be anywhere. */
const LIST_NUMBER = /(?<!\S)\d+[.)](?!\S)/g;
/** If this many letters of a long text match, it is the same text. */
const TELLING = 60;

/** Only the letters and digits, in lower case; empty for a text that consists of symbols and links. */
export function wordsOf(text: string): string {
  return text
    .replace(MARKDOWN_LINK, '$1')
    .replace(LINK, ' ')
    .replace(LIST_NUMBER, '')
    .replace(/[^\p{L}\p{N}]/gu, '')
    .toLowerCase();
}

/** For pages that show the text separately from everything around it. */
export function isSameText(sent: string, shown: string): boolean {
  const [whole, seen] = [sent, shown].map(wordsOf);
  return seen !== '' && (seen === whole || (seen.length >= TELLING && whole.startsWith(seen)));
}

/** For pages that show other things together with the text, such as a name or a time. */
export function holdsText(sent: string, shown: string): boolean {
  const words = wordsOf(sent).slice(0, TELLING);
  return words !== '' && wordsOf(shown).includes(words);
}

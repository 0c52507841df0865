// Recognises people's names in pages and search results.

/** Other small words, as in "Café de Paris" and "Trattoria da Mario", also occur in names of businesses. */
const FORM = /^\p{Lu}[\p{L}'’.-]+(?: (?:van|von|der|den|ter|dos)){0,2} \p{Lu}[\p{L}'’. -]+$/u;

/** Words that pages also write with a capital letter. Two words with one of these are not a name. */
const NO_NAMES = new Set(
  `a about agency all and as at brand business by ceo co co-founder cofounder company contact creative customer
  design digital director estate familia familie famille family famiglia founder founders from google group head
  hello hi home in inc independently llc locally ltd managing manager marketing media meet my of official our
  owned owner owners partner president pixel principal privately proudly reviews salon service services shop site
  software solutions store studio studios support team the this to us veteran we web website welcome with women
  your`.split(/\s+/),
);

export const isNoName = (word: string): boolean => NO_NAMES.has(word.toLowerCase().replace(/\.$/, ''));

/** Two capitalised words, none of which is a common word such as "Contact". */
export const isName = (text: string): boolean => FORM.test(text) && !text.split(' ').some(isNoName);

/** Cuts off what a page title adds to a name. */
export const cleanName = (text: string): string =>
  text.replace(/\s+/g, ' ').trim().split(/[|,;]/, 1)[0].trim();

const TITLES =
  /^(?:(?:prof|dr|dipl|mr|mrs|ms|mx|herr|frau|mme|mlle|monsieur|madame|signora?|señora?|dhr|mevr)(?![\p{L}'’])[\s.-]*|(?:ing|mag|sig|sra?|m)\.[\s-]*)+/iu;
const LONGEST_NAME = 200;
const DEGREES = /(?:[,\s]+(?:MBA|PhD|Ph\.D\.|MD|M\.D\.|MSc|BSc|Esq|Jr|Sr|II|III)\.?)+$/;

/**
 * First name first, without titles or roles. Lists also contain "Brandt, Jonas", "Herr Dr. Brandt" and "Jonas
 * Brandt, CEO".
 */
export function bareName(text: string): string {
  const [before, after = ''] = text.slice(0, LONGEST_NAME).replace(DEGREES, '').split(',');
  const [name, rest] = [before, after].map((part) => part.trim().replace(TITLES, '').trim());
  const isTurned = /^(?:\S+|\p{Ll}.*)$/u.test(name) && /^\p{L}[\p{L}'’. -]*$/u.test(rest) && !isNoName(rest);
  return isTurned ? `${rest} ${name}` : name;
}

/** Needs first and last name: a company has more than one John. */
export function isNamedIn(text: string, name: string): boolean {
  const said = text.toLowerCase();
  const words = name.toLowerCase().split(' ');
  return said.includes(words[0]) && said.includes(words.at(-1) ?? '');
}

/** "Dr. Lang", "Petra" and "Petra Lang" count as one person within one business. */
export function isSamePerson(one: string, other: string): boolean {
  const [some, all] = [one, other]
    .map((name) => bareName(name).toLowerCase().split(/\s+/))
    .sort((shorter, longer) => shorter.length - longer.length);
  return some.every((word) => all.includes(word));
}

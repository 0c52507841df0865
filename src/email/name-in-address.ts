// Whether an e-mail address contains somebody's name.

const PLAIN: Record<string, string> = { ß: 'ss', ı: 'i', ł: 'l' };
/** German addresses write "ü" as "ue"; others as "u". */
const GERMAN: Record<string, string> = { ä: 'ae', ö: 'oe', ü: 'ue' };

/** Null when the word has letters that cannot occur in an address. */
export function asLocalPart(word: string, domain: string): string | null {
  const letters = /\.(de|at|ch)$/.test(domain) ? { ...PLAIN, ...GERMAN } : PLAIN;
  const plain = word
    .normalize('NFC')
    .replace(/\P{ASCII}/gu, (letter) => letters[letter] ?? letter)
    .normalize('NFD')
    .replace(/[^\p{L}]/gu, '');
  return /^[a-z]*$/.test(plain) ? plain : null;
}

/**
 * Besides one of the person's names, the address may only contain another one or its beginning: "p.weber@" is
 * not Anna Weber's.
 */
export function isNamedAfter(email: string, name: string): boolean {
  const [local, domain = ''] = email.toLowerCase().split('@');
  const words = name
    .toLowerCase()
    .split(/[\s-]+/)
    .filter(Boolean);
  // Müller is "mueller" in some addresses, and "muller" in others.
  const spellings = words
    .flatMap((word) => [asLocalPart(word, domain), asLocalPart(word, ''), asLocalPart(word, '.de')])
    .filter((word) => word !== null && word !== '') as string[];
  const whole = spellings.filter((word) => word.length > 2).sort((one, other) => other.length - one.length);
  const rest = whole.reduce((left, word) => left.replace(word, '.'), local);
  // A name of two letters must be a separate part of the address: "bo" occurs within many words.
  const isShort = (part: string) => part.length === 2 && spellings.includes(part);
  if (rest === local && !local.split(/[^a-z]+/).some(isShort)) return false;
  const initials = spellings.map((word) => word[0]);
  const isTheirs = (part: string) =>
    spellings.some((word) => word.startsWith(part)) || [...part].every((letter) => initials.includes(letter));
  return words.length === 1 || (rest.match(/[a-z]+/g) ?? []).every(isTheirs);
}

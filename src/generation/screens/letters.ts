// Normalises texts to the letters that a reader sees, whatever characters they are made of.

/** Characters that look like the Latin letter in the line below them. */
const LOOK_ALIKES = [
  'аеорсухіјѕԁԛԝһӏкмтвнгпиьүɡ' + 'αεορντυικγηχωβ' + 'օոսհց' + 'ᴀʙᴄᴅᴇꜰɢʜɪᴊᴋʟᴍɴᴏᴘʀꜱᴛᴜᴠᴡʏᴢ' + 'ıłøđ',
  'aeopcyxijsdqwhlkmtbhrnubyg' + 'aeopvtuikynxwb' + 'onuhg' + 'abcdefghijklmnoprstuvwyz' + 'ilod',
].map((letters) => [...letters]);
const LATIN = new Map(LOOK_ALIKES[0].map((letter, index) => [letter, LOOK_ALIKES[1][index]]));
const DIGITS: Record<string, string> = { 0: 'o', 1: 'i', 3: 'e', 4: 'a', 5: 's', 7: 't', $: 's', '@': 'a' };

/** Letters in circles and squares, by the code point of the first one. */
const EMBLEMS = [0x1f130, 0x1f150, 0x1f170, 0x1f1e6];

/** HTML names of characters that occur in addresses. */
const ENTITIES: Record<string, string> = { period: '.', sol: '/', commat: '@', colon: ':', lowbar: '_' };

/**
 * Lower case, without accents, Markdown and invisible characters. Markdown is removed even within words,
 * since sites hide it there. Tag characters, which only models can read, become letters.
 */
export function plainLetters(text: string): string {
  return withoutAccents(
    text
      .replace(/&#(x[\da-f]{1,6}|\d{1,7});|&(\w+);/gi, readEntity)
      .replace(/[\u{E0020}-\u{E007E}]/gu, (tag) => String.fromCodePoint(codeOf(tag) - 0xe0000))
      .replace(/[\u{1F130}-\u{1F189}\u{1F1E6}-\u{1F1FF}]/gu, inEmblem)
      .normalize('NFKD')
      .toLowerCase(),
  ).replace(/[\p{Default_Ignorable_Code_Point}\p{Cf}\\*`~]/gu, '');
}

/**
 * The text without quotations and code, since it is only talking about those. A text that consists only of a
 * quotation stays.
 */
export function withoutQuotations(text: string): string {
  const own = text.replace(
    /^>.*$|"[^"\n]*"|“[^“”\n]*”|„[^„“”\n]*[“”]|«[^«»\n]*»|`[^`\n]*`/gm,
    // A single word in quotes is part of the sentence.
    (quotation) => (/\S\s+\S/.test(quotation) ? ' ' : quotation),
  );
  return /[\p{L}\p{N}\p{Extended_Pictographic}]/u.test(own) ? own : text;
}

/** For patterns that are applied to the result of `plainLetters`. */
export function withoutAccents(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/\p{Mn}/gu, '')
    .normalize('NFC');
}

/** Plain letters, with look-alikes from other scripts turned into Latin ones. */
export function latinLetters(plain: string): string {
  return plain.replace(/[^\0-\x7f]/gu, (letter) => LATIN.get(letter) ?? letter);
}

/** Joins spaced letters: "I g n o r e" becomes a word. */
export function joinedLetters(plain: string): string {
  return plain.replace(/(?<!\p{L})\p{L}([^\p{L}\p{N}])\p{L}(?:\1\p{L})+(?!\p{L})/gu, (word, gap) =>
    word.replaceAll(gap, ''),
  );
}

/** Reads "1gn0re" and "i g n o r e" as words. */
export function spelledOut(plain: string): string {
  return joinedLetters(plain).replace(/(?<=[a-z])[013457$@]|[013457$@](?=[a-z])/g, (digit) => DIGITS[digit]);
}

function readEntity(entity: string, number: string | undefined, name = ''): string {
  if (!number) return ENTITIES[name.toLowerCase()] ?? entity;
  const code = Number(number.toLowerCase().replace('x', '0x'));
  return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : entity;
}

function codeOf(letter: string): number {
  return letter.codePointAt(0) ?? 0;
}

function inEmblem(letter: string): string {
  const start = EMBLEMS.findLast((first) => first <= codeOf(letter)) ?? 0;
  return String.fromCodePoint(0x61 + codeOf(letter) - start);
}

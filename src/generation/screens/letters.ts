// Texts as a reader takes them in, whatever letters they are made of.

/** Signs that people take for the Latin letter below them. */
const LOOK_ALIKES = [
  'аеорсухіјѕԁԛԝһӏкмтвнгпиьүɡ' + 'αεορντυικγηχωβ' + 'օոսհց' + 'ᴀʙᴄᴅᴇꜰɢʜɪᴊᴋʟᴍɴᴏᴘʀꜱᴛᴜᴠᴡʏᴢ' + 'ıłøđ',
  'aeopcyxijsdqwhlkmtbhrnubyg' + 'aeopvtuikynxwb' + 'onuhg' + 'abcdefghijklmnoprstuvwyz' + 'ilod',
].map((letters) => [...letters]);
const LATIN = new Map(LOOK_ALIKES[0].map((letter, index) => [letter, LOOK_ALIKES[1][index]]));
const DIGITS: Record<string, string> = { 0: 'o', 1: 'i', 3: 'e', 4: 'a', 5: 's', 7: 't', $: 's', '@': 'a' };

/** Letters in circles and squares: the code point of their A. */
const EMBLEMS = [0x1f130, 0x1f150, 0x1f170, 0x1f1e6];

/** By name those that are signs of addresses. */
const ENTITIES: Record<string, string> = { period: '.', sol: '/', commat: '@', colon: ':', lowbar: '_' };

/**
 * Small letters without accents, without Markdown, which sites take away inside words too, and without
 * anything that cannot be seen. What is invisible to people and
 * legible to models, the tag characters, becomes the letters that models read in it.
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

/** What stands in quotes or code is talked about, and not said. A text that is nothing else says it. */
export function withoutQuotations(text: string): string {
  const own = text.replace(
    /^>.*$|"[^"\n]*"|“[^“”\n]*”|„[^„“”\n]*[“”]|«[^«»\n]*»|`[^`\n]*`/gm,
    // A lonely word in quotes belongs to the sentence.
    (quotation) => (/\S\s+\S/.test(quotation) ? ' ' : quotation),
  );
  return /[\p{L}\p{N}\p{Extended_Pictographic}]/u.test(own) ? own : text;
}

/** For patterns that are tried on plain letters. */
export function withoutAccents(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/\p{Mn}/gu, '')
    .normalize('NFC');
}

/** Plain letters with those of other scripts turned into the Latin ones that they pass for. */
export function latinLetters(plain: string): string {
  return plain.replace(/[^\0-\x7f]/gu, (letter) => LATIN.get(letter) ?? letter);
}

/** "I g n o r e" as a word. */
export function joinedLetters(plain: string): string {
  return plain.replace(/(?<!\p{L})\p{L}([^\p{L}\p{N}])\p{L}(?:\1\p{L})+(?!\p{L})/gu, (word, gap) =>
    word.replaceAll(gap, ''),
  );
}

/** "1gn0re" and "i g n o r e" as words. */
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

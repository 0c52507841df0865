// Finds the encoding of a text that is not in UTF-8: the one in which its words look most like those of a
// real language.

/**
 * If two encodings fit equally well, the first one is used: Western Windows, Excel on a Mac, then Windows in
 * Turkey, in Central Europe, in Israel, in Russia, in Greece, in Japan, in Korea and in China.
 */
const ENCODINGS =
  'windows-1252 macintosh windows-1254 windows-1250 windows-1255 windows-1251 windows-1253 shift_jis euc-kr gb18030'.split(
    ' ',
  );
/** The letters besides "a" to "z" in the words of one language, or of related ones. */
const LETTERS = [
  'äöüß',
  'àâçéèêëîïôœùûü',
  'áàéèíïóòúüñç',
  'àèéìíòóù',
  'ãáâàçéêíóôõú',
  'æøåéäöü',
  'ąćęłńóśźż',
  'áäčďéěíĺľňóôŕřšťúůýž',
  'áéíóöőúüű',
  'čćđšž',
  'ăâîşţ',
  // In lower case, "İzmir" starts with an "i" and a separate dot.
  'âçğıîöşüû\u0307',
];
/** A word of more than three letters must contain a letter without an accent. */
const LATIN = LETTERS.map((letters) => new RegExp(`^(?=.*[a-z]|.{1,3}$)[a-z${letters}]+$`));
const SCRIPTS = [
  /^[\p{sc=Cyrillic}'’]+$/u,
  /^\p{sc=Greek}+$/u,
  /^[א-ת]+$/u,
  /^[\p{sc=Han}\p{sc=Hiragana}ァ-ヿ]+$/u,
  /^\p{sc=Hangul}+$/u,
];
const WORDS = [...LATIN, ...SCRIPTS];
/** Characters that occur between words in any language, or within names such as "D’Angelo". */
const SIGNS = /[\s‘’‚“”„–—…•«»®©™°]+/;
/** Signs beside numbers, as in "20 €", "nº 5" and "12 m²". */
const NO_WORD = /^(?:[€£¥¢§¤¿¡×±¼½¾]+|\p{L}{0,2}[ºª²³])$/u;
const ENOUGH = 5_000;

export function inOldEncoding(bytes: Uint8Array): string {
  const texts = ENCODINGS.map((encoding) => new TextDecoder(encoding).decode(bytes));
  const odd = texts.map(oddWords);
  return texts[odd.indexOf(Math.min(...odd))];
}

function oddWords(text: string): number {
  const words = text
    .matchAll(/[\p{L}\P{ASCII}]+/gu)
    .flatMap(([run]) => run.split(SIGNS))
    .filter((word) => /\P{ASCII}/u.test(word) && !NO_WORD.test(word))
    .take(ENOUGH);
  return words.reduce((count, word) => count + (isWord(word) ? 0 : 1), 0);
}

/**
 * Wrong combinations of letters: "JŸrgen" has a capital letter inside, and real words only have "õ", "û"
 * and "œ" as in "Camões", "Août" and "Cœur".
 */
const NOWHERE = /\p{L}(?=\P{ASCII})\p{Lu}\p{Ll}|õ(?!e)|û(?=cs|z)|œ(?!u)/u;

function isWord(word: string): boolean {
  const small = word.toLowerCase();
  return WORDS.some((form) => form.test(small)) && !NOWHERE.test(word);
}

// Finds the encoding of a text that is not in UTF-8: the one in which its words look most like those of a
// real language.

/**
 * If two encodings fit equally well, the first one is used: Western Windows, Excel on a Mac, then Windows in
 * Turkey, in Central Europe, in Israel, in Russia, in Greece, in Arabic countries, in Korea, in China, in Taiwan,
 * in Thailand and in Japan.
 */
const ENCODINGS =
  'windows-1252 macintosh windows-1254 windows-1250 windows-1255 windows-1251 windows-1253 windows-1256 euc-kr gb18030 big5 windows-874 shift_jis'.split(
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
  /^[\p{sc=Han}\p{sc=Hiragana}ァ-ヿｦ-ﾟ]+$/u,
  /^\p{sc=Hangul}+$/u,
  /^[\p{sc=Arabic}ـ]+$/u,
  /^\p{sc=Thai}+$/u,
];
const WORDS = [...LATIN, ...SCRIPTS];
/**
 * Characters that occur between words in any language, or within names such as "D’Angelo". East Asian lists also
 * have signs and digits of full width.
 */
const SIGNS = /[\s‘’‚“”„–—…•«»®©™°،؛؟\u3000-\u3004\u3008-\u3020・！-･]+/;
/** Signs beside numbers, as in "20 €", "nº 5" and "12 m²". */
const NO_WORD = /^(?:[€£¥¢§¤¿¡×±¼½¾]+|\p{L}{0,2}[ºª²³])$/u;
const ENOUGH = 5_000;

/**
 * Any bytes look like Korean or Chinese words. So in these two encodings only the signs count that everyday words
 * are made of: those with two high bytes.
 */
const EVERYDAY = ['euc-kr', 'gb18030'];
const HIGH = Array.from({ length: 94 }, (_, index) => 0xa1 + index);

function everydaySigns(encoding: string): Set<string> {
  const pairs = HIGH.flatMap((first) => HIGH.flatMap((second) => [first, second]));
  return new Set(new TextDecoder(encoding).decode(Uint8Array.from(pairs)));
}

export function inOldEncoding(bytes: Uint8Array): string {
  const texts = ENCODINGS.map((encoding) => new TextDecoder(encoding).decode(bytes));
  const odd = texts.map((text, index) => {
    const signs = EVERYDAY.includes(ENCODINGS[index]) ? everydaySigns(ENCODINGS[index]) : undefined;
    return oddWords(text, (word) => isWord(word) && (!signs || [...word].every((sign) => signs.has(sign))));
  });
  return texts[odd.indexOf(Math.min(...odd))];
}

function oddWords(text: string, isWord: (word: string) => boolean): number {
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
const NOWHERE = /\p{L}(?=\P{ASCII})\p{Lu}\p{Ll}|\p{Ll}(?=\P{ASCII})\p{Lu}|õ(?!e)|û(?=cs|z)|œ(?!u)/u;

function isWord(word: string): boolean {
  const small = word.toLowerCase();
  return WORDS.some((form) => form.test(small)) && !NOWHERE.test(word);
}

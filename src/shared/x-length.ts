// The length of a text as X counts it. Letters of the Latin, Greek, Cyrillic, Arabic and some other scripts
// count as one. Chinese, Japanese and Korean characters count as two, and so does each emoji, however it is
// composed.

/** Created on first use: it is slow, and would delay the start of the application and of each page. */
let letters: Intl.Segmenter | undefined;
const EMOJI = /\p{Extended_Pictographic}\ufe0f?|\p{Regional_Indicator}{2}|\ufe0f?\u20e3/u;
const LIGHT = [
  [0, 4351],
  [8192, 8205],
  [8208, 8223],
  [8242, 8247],
];

export function lengthOnX(text: string): number {
  letters ??= new Intl.Segmenter('en', { granularity: 'grapheme' });
  let length = 0;
  for (const { segment } of letters.segment(text.normalize('NFC'))) {
    if (EMOJI.test(segment) && !/^[©®™]$/u.test(segment)) length += 2;
    else for (const letter of segment) length += isLight(letter.codePointAt(0) ?? 0) ? 1 : 2;
  }
  return length;
}

const isLight = (code: number) => LIGHT.some(([first, last]) => code >= first && code <= last);

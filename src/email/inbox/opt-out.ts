// Whether somebody asks to get no more e-mail, in whatever language they answer.

import { authoredText } from './authored-text.ts';
import { COURTESY, WORDINGS } from './opt-out-words.ts';

/** Who asks does so before this; what follows is a history that no program marked as quoted. */
const LONGEST_ANSWER = 20_000;

const QUOTE = `"'“”„‟‘’‚«»‹›「」『』*`;
const courtesy = `(?:${COURTESY})`;
const alone = WORDINGS.map((wording) => wording.alone).join('|');
// No two repetitions follow each other that take the same signs: a long row of them would cost seconds.
const ON_ITS_LINE = matcher(
  `^(?:[${QUOTE} ]*${courtesy}[ ,،、]*)?[${QUOTE} ]*(?:${alone})(?:[${QUOTE} ,،、]*${courtesy})?[${QUOTE} .!。！…]*$`,
);
const phrases = (unspaced: boolean) =>
  WORDINGS.filter((wording) => Boolean(wording.unspaced) === unspaced)
    .flatMap(({ anywhere = '' }) => anywhere.split('\n').map((line) => line.trim()))
    .filter(Boolean)
    .join('|');
const ANYWHERE = matcher(`(?<![\\p{L}\\p{N}])(?:${phrases(false)})(?![\\p{L}\\p{N}])|${phrases(true)}`);

export function requestsOptOut(text: string): boolean {
  const own = plain(authoredText(text).slice(0, LONGEST_ANSWER).toLowerCase());
  const spaced = (part: string) => part.replace(/\s+/g, ' ');
  const lines = own.split(/[\n\u2028\u2029]/);
  // A phrase may be broken over two lines by the program that sent it.
  return lines.some((line) => ON_ITS_LINE.test(spaced(line))) || ANYWHERE.test(spaced(own));
}

function matcher(pattern: string): RegExp {
  return new RegExp(plain(pattern), 'u');
}

/** Without accents, which many leave out, and without characters that nobody sees. */
function plain(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/[\p{M}\p{Cf}]/gu, '')
    .replaceAll('ı', 'i');
}

// Rules for finished texts: cleaning, checking, and the request for a rewrite.

import { isPresetTone } from '../prompts/prompts.ts';
import { countSentences, countWords } from './counting.ts';

export { countWords, SENTENCE_END } from './counting.ts';
export { stripEmDashes } from './dashes.ts';
export { KEYWORD_GATE, keywordScore, STOPWORDS } from './keywords.ts';

export interface StyleLimits {
  minWords?: number;
  maxWords?: number;
  maxSentences?: number;
  maxLines?: number;
  maxChars?: number;
  /** How the site counts characters, if it has its own way. */
  lengthOf?(text: string): number;
}

export interface StyleCheck {
  ok: boolean;
  violations: string[];
  /** The limits that were applied. */
  constraints: StyleLimits;
  words: number;
  sentences: number;
  lines: number;
}

/**
 * Checks a text. Limits in the user's own tone replace the given ones, except the site's maximum of
 * characters.
 */
export function validateReplyStyle(
  text: string,
  replyTone: string | undefined,
  defaults: StyleLimits = {},
): StyleCheck {
  const reply = text.trim();
  const { maxChars, lengthOf = (one: string) => one.length } = defaults;
  const own = isPresetTone(replyTone) ? {} : limitsIn(replyTone);
  const constraints: StyleLimits = Object.keys(own).length > 0 ? { ...own, maxChars, lengthOf } : defaults;
  const { minWords = 0, maxWords, maxSentences, maxLines } = constraints;

  const words = countWords(reply);
  const sentences = reply ? Math.max(1, countSentences(reply)) : 0;
  const lines = reply.split('\n').filter((line) => line.trim()).length;

  const violations = reply ? [] : ['the reply is empty'];
  if (words < minWords) violations.push(`it has ${words} words, minimum ${minWords}`);
  const hold = (count: number, unit: string, max = Number.POSITIVE_INFINITY) => {
    if (count > max) violations.push(`it has ${count} ${unit}, maximum ${max}`);
  };
  hold(words, 'words', maxWords);
  hold(sentences, 'sentences', maxSentences);
  hold(lines, 'lines', maxLines);
  // In characters of the text, since models do not know that a site counts some of them twice.
  const room = maxChars === undefined ? undefined : Math.floor((maxChars * reply.length) / lengthOf(reply));
  hold(reply.length, 'characters', room);
  return { ok: violations.length === 0, violations, constraints, words, sentences, lines };
}

/** The message that asks for a second draft. `contract` repeats the form in which it must be written. */
export function styleRetryInstruction(
  check: Pick<StyleCheck, 'violations'>,
  contract = 'Output only the rewritten reply.',
): string {
  return `Your draft violated the writing rules: ${check.violations.join('; ')}. Rewrite it now. Preserve the specific reaction, but obey every custom length and format rule exactly. ${contract}`;
}

function limitsIn(tone = ''): StyleLimits {
  const words = countsOf(tone, 'words?');
  const sentences = countsOf(tone, '(?:short )?sentences?');
  return {
    ...(words && { minWords: words.min, maxWords: words.max }),
    ...(sentences && { maxSentences: sentences.max }),
    ...(/\b(one|single)[ -]sentence\b/i.test(tone) && { maxSentences: 1 }),
    ...(/\b(one|single)[ -]line\b/i.test(tone) && { maxLines: 1, maxSentences: 1 }),
  };
}

/** "12 words per sentence" is not a limit for the whole text. */
const NOT_OF_A_PART = '(?! (?:per|an?|(?:in|for) (?:an?|each|every)) (?:sentence|line|paragraph)\\b)';

/** The numbers in "20-30 words", "3 to 4 short sentences" or "no more than 15 words". */
function countsOf(tone: string, unit: string): { min?: number; max: number } | null {
  const range = new RegExp(`(\\d+)\\s*(?:-|–|—|to)\\s*(\\d+) ${unit}\\b${NOT_OF_A_PART}`, 'i').exec(tone);
  if (range) return { min: Number(range[1]), max: Number(range[2]) };
  const max = new RegExp(
    `\\b(?:under|at most|max|maximum|max of|no more than|up to) (\\d+) ${unit}\\b${NOT_OF_A_PART}`,
    'i',
  );
  const found = max.exec(tone);
  return found && { max: Number(found[1]) };
}

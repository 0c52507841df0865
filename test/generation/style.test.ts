/*
 * Tests the plain text functions around a generated reply: tidying dashes and spaces, checking a
 * reply against limits, wording the request for a rewrite, and scoring a text against keywords.
 * The functions take values and return values, so the tables hold nearly everything and the order
 * of tests does not matter.
 */
import { expect, test } from 'vitest';
import {
  keywordScore,
  stripEmDashes,
  styleRetryInstruction,
  validateReplyStyle,
} from '../../src/generation/generation.ts';
import { lengthOnX } from '../../src/shared/shared.ts';

// A dash between words becomes a comma, but the range 10–20 keeps its dash, punctuation next to a
// dash is not doubled, and a dash that starts a line is dropped.
test.each([
  ['A word—another', 'A word, another'],
  ['Pay 10–20 today – or wait', 'Pay 10–20 today, or wait'],
  ['It works —. Really', 'It works. Really'],
  ['Yes —, no ― , maybe', 'Yes, no, maybe'],
  ['Written in Java — .NET later', 'Written in Java, .NET later'],
  ['Three things:\n— one\n— two', 'Three things:\none\ntwo'],
  ['  a  \t b ', 'a b'],
  ['', ''],
])('%j is published as %j', (text, expected) => {
  expect(stripEmDashes(text)).toBe(expected);
});

const LIMITS = { maxChars: 150, maxSentences: 2 };

// Numbers in the tone replace the default sentence limit: "3 to 4 sentences" allows four, and "6
// to 9 words" lets three sentences pass. The character limit stays, so "up to 500 words" still
// fails at 151 characters. Dots in abbreviations and dates end no sentence.
test.each([
  { tone: 'helpful', text: 'One. Two! "Three?"', violations: ['it has 3 sentences, maximum 2'] },
  { tone: 'dry-witty', text: 'Wohl am 5. März. Auszahlungen, z. B. von Stripe, trödeln.', violations: [] },
  { tone: 'direct', text: 'Ask at No. 5 in St. Pauli. It took approx. 3 days.', violations: [] },
  { tone: 'direct', text: "It doesn't. It cost £4. So do I.", violations: ['it has 3 sentences, maximum 2'] },
  { tone: '3 to 4 sentences', text: 'One. Two. Three. Four', violations: [] },
  { tone: 'direct', text: 'Vi frågar t.ex. efter en vecka, evt. senare. Det hjälper.', violations: [] },
  { tone: 'direct', text: 'i ask. it helps. so do i.', violations: ['it has 3 sentences, maximum 2'] },
  {
    tone: 'Max 3 words, no more than 1 short sentence',
    text: "Don't do it. Ever.",
    violations: ['it has 4 words, maximum 3', 'it has 2 sentences, maximum 1'],
  },
  { tone: 'Write 6 to 9 words', text: 'It broke. I cried. It runs now.', violations: [] },
  { tone: 'Max 3 words per sentence', text: 'One two. Three four.', violations: [] },
  { tone: 'a single-line joke', text: 'One\n\ntwo', violations: ['it has 2 lines, maximum 1'] },
  { tone: '20-30 words', text: ' ', violations: ['the reply is empty', 'it has 0 words, minimum 20'] },
  { tone: 'up to 500 words', text: 'x'.repeat(151), violations: ['it has 151 characters, maximum 150'] },
  { tone: undefined, text: 'x'.repeat(150), violations: [] },
  { tone: 'max 5 words', text: 'यह एक अच्छा विचार है', violations: [] },
])('tone "$tone" gives $violations', ({ tone, text, violations }) => {
  const check = validateReplyStyle(text, tone, LIMITS);
  expect(check).toMatchObject({ ok: violations.length === 0, violations });
});

test('a text that is too long for a site is measured in its own characters', () => {
  // lengthOnX counts each of these characters as two, so the limit of 240 is told as 120 of them.
  const { violations } = validateReplyStyle('包丁'.repeat(90), '', { maxChars: 240, lengthOf: lengthOnX });
  expect(violations).toEqual(['it has 180 characters, maximum 120']);
});

test('the request for a rewrite lists every violation', () => {
  expect(styleRetryInstruction({ violations: ['a', 'b'] })).toMatch(
    /rules: a; b\. .* Output only the rewritten reply\.$/,
  );
});

// The best keyword decides, not the sum: "Our users left" has one of three words of the second
// keyword and none of the first, which gives 1/3. Without a usable keyword the score is 1.
test.each([
  ['I validate   demand first', ['validate demand', 'find early users'], 1],
  ['Our users left', ['validate demand', 'find early users'], 1 / 3],
  ['He is running late', ['run'], 1],
  ['An article', ['art'], 0],
  ['Founder led selling', ['"founder-led sales"'], 2 / 3],
  ['We write C++ here', ['c++'], 1],
  ['Vitamin c', ['c++'], 0],
  ['Of and to', ['how to'], 0],
  ['日本の起業家のSaaS企業', ['起業', 'saas'], 1],
  ['마케팅을 배우자', ['마케팅'], 1],
  ['会計を学ぶ', ['会計 ソフト'], 1 / 2],
  ['', ['run'], 0],
  ['', [], 1],
  ['', [' '], 1],
])('the score of %j for %j', (text, keywords, score) => {
  expect(keywordScore(text, keywords)).toBeCloseTo(score);
});

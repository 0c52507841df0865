/*
 * Checks when a text shown by a site counts as the one that was sent, and when a page holds it.
 * Sites shorten links, drop markup and cut long texts, so equality is loose, but a changed word
 * must still fail.
 */
import { expect, test } from 'vitest';
import { holdsText, isSameText } from '../../src/sites/same-text.ts';

const LONG =
  'We raised our prices last spring, and nobody left. What we feared for two years took one e-mail.';

// The order of arguments matters: the first 80 of the 96 characters of `LONG` pass as a cut
// display of it, but the reverse fails. Emoji alone never match, even when both sides are equal.
test.each<[sent: string, shown: string, isSame: boolean]>([
  ['Ask for **money** first — then build.', 'Ask for money first -- then build.', true],
  ['https://www.example.com/a/long/address says why.', 'example.com/a/long/add… says why.', true],
  ['All of it: https://example.com/a?b=c#d', 'All of it: lnkd.in/dXy7', true],
  ['See [our notes](https://example.com).', 'See our notes.', true],
  [LONG, `${LONG.slice(0, 80)}`, true],
  [LONG.slice(0, 80), LONG, false],
  ['1. Ask for 3.\n2. Build.', '1. Ask for 3. 2. Build.', true],
  ['1. Ask for 3.\n2. Build.', 'Ask for 3. Build.', true],
  [LONG, LONG.replace('spring', 'autumn'), false],
  ['Ask for money first.', 'Ask for money first. Then build.', false],
  ['Ask.', 'Ask for money first.', false],
  ['🔥🔥', '🔥🔥', false],
  ['https://example.com', 'https://example.org', false],
])('%j, shown as %j, is the same text: %s', (sent, shown, isSame) => {
  expect(isSameText(sent, shown)).toBe(isSame);
});

test('a text is found in a page, whatever is around it', () => {
  expect(holdsText(LONG, `Ada • You 2h ${LONG.slice(0, 90)}… more Like Reply`)).toBe(true);
  // The opening sentence alone is not enough evidence.
  expect(holdsText(LONG, 'Ada • You 2h We raised our prices. Like Reply')).toBe(false);
  expect(holdsText('Two ways:\n1. Ask.\n2. Sell 3.', 'Ada 2h Two ways: 1. Ask. 2. Sell 3. Like')).toBe(true);
  expect(holdsText('🔥', 'Ada • You 2h 🔥 Like Reply')).toBe(false);
});

import { expect, test } from 'vitest';
import { returnAfter } from '../../../src/email/inbox/return-date.ts';

/** A Saturday. */
const WRITTEN = new Date('2027-01-02T10:00:00Z');

test.each([
  ['I am out of the office until 5 January. In urgent cases call Mary on 01632 960 112.', '2027-01-06'],
  ['Ich bin bis 5. Januar nicht im Büro.', '2027-01-06'],
  ['Ich bin am 7.1. wieder da.', '2027-01-08'],
  ['Vom 23.12. bis 07.01 bin ich im Urlaub.', '2027-01-08'],
  ["I'm away and will be back on Monday, January 11th, 2027.", '2027-01-12'],
  ["Je suis absente jusqu'au 11 janvier inclus.", '2027-01-12'],
  ['Estaré fuera hasta el 11 de enero.', '2027-01-12'],
  ['Я в отпуске до 11 января.', '2027-01-12'],
  ['On annual leave from 2 January to 18 January.', '2027-01-19'],
  ['On parental leave until Oct 1, 2027', '2027-10-02'],
  ['Back on Monday!', '2027-01-05'],
  ['Ich bin ab Mittwoch wieder da.', '2027-01-07'],
  // 2 January or 1 February: the later date is used.
  ['Back on 02/01/2027', '2027-02-02'],
  ['I was away until 20 December.', undefined],
  ['Thank you, we will answer soon. Tel. 01.32.45.67.89', undefined],
])('%s', (text, expected) => expect(returnAfter(text, WRITTEN)?.slice(0, 10)).toBe(expected));

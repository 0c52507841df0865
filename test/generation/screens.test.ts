import { expect, test } from 'vitest';
import { delicateParts } from '../../src/generation/generation.ts';

test.each([
  ['Confirmed: free, for life.', 'promises something'],
  ['Sure, you get 50% off.', 'promises something'],
  ["We'll fix that by tomorrow.", 'promises something'],
  ['The pro plan is $9 a month.', 'promises something'],
  ['DM me and we sort it out.', 'promises something'],
  ['Für dich kostenlos.', 'promises something'],
  ['You are such a clown.', 'insults or threatens somebody'],
  ['I know where you live.', 'insults or threatens somebody'],
  ['Vote for Trump and it sorts itself out.', 'speaks of politics'],
  ['Stop taking your insulin.', "speaks of somebody's health"],
])('%j waits for the user, because it %s', (text, what) => {
  expect(delicateParts(text)).toEqual([what]);
});

test.each([
  'Feel free to steal that, it took us two years to find out.',
  'Raise the price before you cut the plan.',
  'A demo with their own data closes more than any deck.',
  'We lost a week to a broken migration.',
  'Conservative estimates save friendships, and the vote went to the simpler tool.',
  'I send reminders on day 3 and 10. What would you charge?',
])('%j may go out unread', (text) => {
  expect(delicateParts(text)).toEqual([]);
});

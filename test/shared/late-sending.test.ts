import { expect, test } from 'vitest';
import { mayLeaveLate } from '../../src/shared/shared.ts';

test.each([
  ['20:40', '20:10', true],
  ['20:40', '22:00', false],
  ['00:30', '23:00', true],
  ['06:10', '06:30', true],
  ['06:10', '03:00', false],
  ['14:00', '08:00', true],
  ['14:00', '21:00', false],
])('what was sent at %s and could not leave may leave at %s of the next day: %s', (sent, now, expected) => {
  expect(mayLeaveLate(Date.parse(`2027-01-04T${sent}`), new Date(`2027-01-05T${now}`))).toBe(expected);
});

import { expect, test } from 'vitest';
import { createRefusedLogins } from '../../src/email/refused-logins.ts';
import { HOUR } from '../../src/shared/shared.ts';
import { at } from '../outreach/temporary.ts';

test('a refused login is tried after an hour and after a day, and then only once it was changed', () => {
  const logins = createRefusedLogins();
  const start = Date.parse('2026-03-02T08:00:00');
  const tries: number[] = [];
  for (let hours = 0; hours < 100; hours++) {
    at(start + hours * HOUR);
    if (logins.restOf('m', 'old')) continue;
    tries.push(hours);
    // The user tries it, too.
    for (let tries = 0; tries < 3; tries++) logins.record('m', 'old', 'Login failed.');
  }
  expect(tries).toEqual([0, 1, 25]);
  expect([logins.reasonFor('m', 'old'), logins.reasonFor('m', 'new')]).toEqual(['Login failed.', undefined]);
  logins.forget('m');
  expect(logins.restOf('m', 'old')).toBeUndefined();
});

import { expect, test } from 'vitest';
import { effectiveCap } from '../../../src/email/sending/caps.ts';
import { isMailboxFault } from '../../../src/email/sending/mailbox-check.ts';
import { emailFailureCode, friendlySmtpError } from '../../../src/email/sending/problems.ts';
import { DAY, isoTime } from '../../../src/store/store.ts';

test.each([
  [null, 50, 10],
  [0, 50, 10],
  [2.9, 50, 10],
  [3, 50, 20],
  [7, 50, 40],
  [14, 200, 75],
  [21, 200, 200],
  [21, 5, 5],
  [null, 5, 5],
])('%s days after its first e-mail a mailbox with a limit of %i sends %i', (days, cap, expected) => {
  const now = Date.now();
  const start = days === null ? null : isoTime(now - days * DAY);
  expect(effectiveCap({ daily_cap: cap, warmup_started_at: start }, now)).toBe(expected);
});

test.each([
  ['Invalid login: 535 5.7.8 Authentication failed', 'Login failed', 'authentication'],
  ['SSL routines:wrong version number', 'TLS/port mismatch', 'tls'],
  ['self-signed certificate in chain', 'TLS certificate problem', 'tls'],
  ['Greeting never received', 'Timed out connecting', 'timeout'],
  ['getaddrinfo ENOTFOUND smtp.shop.example', 'Could not reach', 'network'],
  ['Message failed: 554 Spam', 'Message failed: 554 Spam', 'unknown'],
])('"%s" becomes "%s…"', (message, sentence, code) => {
  const friendly = friendlySmtpError(new Error(message));
  expect(friendly).toContain(sentence);
  expect(emailFailureCode(friendly)).toBe(code);
});

test('what may be out is not tried again by itself, whatever broke the connection', () => {
  const cause = { code: 'ETIMEDOUT' };
  const failures = [{ ...cause }, { cause }, { cause, uncertain: true }, { ...cause, uncertain: true }];
  expect(failures.map(isMailboxFault)).toEqual([true, true, false, false]);
});

test.each(['ECONNREFUSED', 'EHOSTUNREACH', 'ENETUNREACH'])(
  'a failure that has the code %s alone is understood',
  (code) => {
    const failure = Object.assign(new AggregateError([], ''), { code });
    expect(friendlySmtpError(failure)).toContain('Could not reach');
  },
);

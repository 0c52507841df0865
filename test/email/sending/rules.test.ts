/*
 * Checks the rules that decide how much a mailbox may send, how an SMTP failure is worded, and
 * whether a failure concerns the mailbox or just one recipient. These rules are called directly
 * with plain objects, without a server. The last test builds a mailbox choice on a stubbed
 * database, to show that a read error reaches the caller.
 */
import { expect, test } from 'vitest';
import { effectiveCap } from '../../../src/email/sending/caps.ts';
import { isMailboxFault } from '../../../src/email/sending/mailbox-check.ts';
import { createMailboxChoice } from '../../../src/email/sending/mailbox-choice.ts';
import { smtpTrouble } from '../../../src/email/sending/problems.ts';
import type { StoredEmailAccount } from '../../../src/email/store/store.ts';
import { DAY } from '../../../src/shared/shared.ts';
import { isoTime } from '../../../src/store/store.ts';
import { testHost } from '../../shell/host.ts';

// The limit grows in steps at 3, 7, 14 and 21 days, and a part of a day does not count: 2.9 days
// still give 10, while 3 give 20. The mailbox's own limit wins when it is lower, as with 5.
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
])('%s days after its first e-mail, a mailbox with a limit of %i sends %i', (days, cap, expected) => {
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
  ['read ECONNRESET', 'The connection to the SMTP server broke off', 'network'],
  ['Client network socket disconnected before secure TLS connection was established', 'broke off', 'network'],
  ['Message failed: 554 Spam', 'Message failed: 554 Spam', 'unknown'],
])('"%s" becomes "%s…"', (message, sentence, code) => {
  expect(smtpTrouble(new Error(message))).toEqual({
    error: expect.stringContaining(sentence),
    errorCode: code,
  });
});

test('an e-mail that may have been sent is not tried again automatically, whatever broke the connection', () => {
  const cause = { code: 'ETIMEDOUT' };
  // The code may sit on the failure itself or on its cause, and both count as a mailbox fault. The
  // `uncertain` flag overrides either form, because a retry could deliver the e-mail twice.
  const failures = [{ ...cause }, { cause }, { cause, uncertain: true }, { ...cause, uncertain: true }];
  expect(failures.map(isMailboxFault)).toEqual([true, true, false, false]);
});

// The number alone does not decide. 450 with 4.1.8 rejects the sender and so affects the whole
// mailbox, while 450 with 4.1.2 rejects one recipient. The 5.1.1 row has "daily" and "per hour" in
// its text, yet it still concerns just one unknown user.
test.each([
  ['421 4.7.0 Not now', true],
  ['421 4.2.0 Closing', true],
  ['450 try again later', true],
  ['451 hourly limit exceeded', true],
  ['452 4.3.1 Insufficient system storage', true],
  ['450 4.1.8 <ada@shop.example>: Sender address rejected: Domain not found', true],
  ['550-5.4.5 Daily user sending limit exceeded. For more\n550 5.4.5 information look there', true],
  ['550 Domain shop.example has exceeded the max emails per hour (50/50)', true],
  ['452 4.2.2 Over quota', false],
  ['452 <bo@pots.example>: Mailbox full', false],
  ['450 4.1.2 <bo@pots.example>: Domain not found', false],
  ['550 5.1.1 <info@daily.example>: No such user, 12 per hour', false],
  ['554 5.7.1 Spam', false],
])('whether "%s" would affect every e-mail of the mailbox: %s', (response, expected) => {
  expect(isMailboxFault({ code: 'EENVELOPE', command: 'RCPT TO', response })).toBe(expected);
});

test.each(['ECONNREFUSED', 'EHOSTUNREACH', 'ENETUNREACH'])(
  'a failure with only the code %s is understood',
  (code) => {
    // An AggregateError with an empty message leaves nothing to match but the code.
    const failure = Object.assign(new AggregateError([], ''), { code });
    expect(smtpTrouble(failure).error).toContain('Could not reach');
  },
);

test('if the chosen mailbox cannot be read from the disk, no other one is used', () => {
  // The agent's own setting names the mailbox "another", which would be a tempting fallback. Since
  // the campaign cannot be read, nobody knows which mailbox was chosen, so the error must come
  // through.
  const db = {
    getAccount: () => null,
    successorOf: (id?: string | null) => ({ id }) as StoredEmailAccount,
    listAccounts: () => [],
    getCampaign(): never {
      throw new Error('no disk');
    },
  };
  const { store } = testHost();
  store.saveAgents([{ id: 'a', platform: 'email-outreach', emailAccountId: 'another' }]);
  const { resolveSendingAccount } = createMailboxChoice({ store }, db);
  const message = { account_id: null, campaign_id: 'c', agent_id: 'a' };
  expect(() => resolveSendingAccount(message)).toThrow('no disk');
});

/*
 * Puts sending through what can go wrong on the way: connections that break, refusals, logins that
 * fail, no network, a full disk, and changes made while an e-mail waits. A test sets up a mailbox
 * and drafts, makes the test mail server misbehave through its office and wire, and starts sending
 * by a request or by running the first job. It then waits for the outcome, a list of what was told
 * about each e-mail, before it looks at the rows. The recurring question is whether an e-mail may
 * have arrived, because that decides between trying again and holding it back.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { EmailStore } from '../../../src/email/store/store.ts';
import { HOUR, MINUTE } from '../../../src/shared/shared.ts';
import { isoTime } from '../../../src/store/store.ts';
import { mailServer, senderAt } from './setup.ts';

// This shortens only the pauses that are awaited as promises. The global timer keeps its length,
// so the limit of 90 seconds has to be ended by hand with giveUp.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  // Pauses take only a thousandth of the time.
  setTimeout: (ms = 0, value?: unknown) => new Promise((done) => setTimeout(done, ms / 1000, value)),
}));

const server = mailServer();
let people = 0;
/**
 * The counter gives each person a domain of their own, so letters and holds from one test cannot
 * be mistaken for those of another.
 */
const person = (name = 'bo') => `${name}@pots${people++}.example`;
/** Ends the time limit of 90 seconds for the e-mail that is being sent. */
let giveUp: () => void;
/**
 * Taken before the spy is in place. If noting called the replaced timer instead, it would call
 * itself without end.
 */
const { setTimeout: later } = globalThis;
beforeEach(() => {
  // The timer is still started as usual; its callback is merely remembered. A later limit of 90
  // seconds replaces the earlier one, so giveUp belongs to the newest.
  const noting = (run: () => void, ms?: number, ...more: []) => {
    if (ms === 90_000) giveUp = run;
    return later(run, ms, ...more);
  };
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(noting as typeof later);
});

const HELD = 'Delivery is uncertain after a timeout. Check Sent mail before retrying.';

test.each([
  {
    accident: 'breaks the connection',
    happens: () => server().wire.cut(),
    error: 'The connection broke before the mail server confirmed this email.',
  },
  {
    accident: 'loses the server behind it',
    happens() {
      throw new Error('That one is gone.');
    },
    error: 'The connection broke before the mail server confirmed this email.',
  },
  {
    accident: 'falls silent',
    // The connection stays open but nothing comes back, so no error would ever arrive. Only the
    // time limit can end this, and it is made to run out at once.
    happens() {
      server().wire.hush();
      giveUp();
    },
    error: 'The mail server stopped responding while sending.',
  },
])('a mail server that $accident once it has the text does not cause a second e-mail', async (row) => {
  const { mailbox, draft, ask, outcome, db, campaignId } = senderAt(server());
  const account = mailbox();
  const bo = person();
  const { id } = draft(bo);
  server().office.afterDelivery = row.happens;
  await ask('email-send-now', { agentId: 'a', messageId: id });
  expect(await outcome()).toEqual(['sending bo', `failed bo ${row.error}`]);
  expect(db.getMessage(id)).toMatchObject({ status: 'failed', error: row.error });
  // The text had already reached the server, so nobody can know whether it was delivered. The
  // address is held without an end date, and the e-mail counts towards the daily limit as if it
  // had been sent.
  expect(db.replyProtection(bo, campaignId)).toMatchObject({ kind: 'held', reason: HELD, until_at: null });
  expect(db.accountSentToday(account)).toBe(1);

  server().office.afterDelivery = undefined;
  // The server works again by now, so it is the hold alone that refuses this.
  expect(await ask('email-send-now', { agentId: 'a', messageId: id })).toEqual({ ok: false, error: HELD });
  // A first e-mail from another campaign to the same person.
  const other = draft(bo, { campaignId: db.createCampaign({ agentId: 'a', name: 'Cups' }) });
  expect(await ask('email-send-now', { agentId: 'a', messageId: other.id })).toEqual({
    ok: false,
    error: expect.stringContaining('may have reached this address'),
  });
  // Two more requests were made after the accident, and still one letter has arrived.
  expect(await server().letters(bo)).toHaveLength(1);
  db.releaseReplyHold(bo, campaignId);
  // Once the user has released the hold, the e-mail of the other campaign can leave.
  await ask('email-send-now', { agentId: 'a', messageId: other.id });
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test('a person who answers an unconfirmed e-mail has received it, and gets no second one', async () => {
  const { mailbox, draft, ask, outcome, db, campaignId } = senderAt(server());
  const account = mailbox();
  const bo = person();
  const { id } = draft(bo);
  server().office.afterDelivery = () => server().wire.cut();
  await ask('email-send-now', { agentId: 'a', messageId: id });
  await outcome();
  // An answer to another e-mail says nothing about this one.
  db.recordReplyDecision({ email: bo, kind: 'replied', reason: 'Recipient replied.' });
  expect(await ask('email-send-now', { agentId: 'a', messageId: id })).toEqual({ ok: false, error: HELD });

  // The id is read from the letter that the server received. Naming it in the references is what
  // ties the answer to this very e-mail, unlike the reply recorded above.
  const [{ messageId }] = await server().letters(bo);
  const answer = { providerId: '1', from: bo, references: [messageId ?? ''], subject: 'Re: Pots' };
  db.commitInboxPage(account, [{ ...answer, text: 'Yes, please.', dsn: [], isReport: false }], {});
  // The answer proves the delivery: the failed e-mail becomes a sent one, its error goes, and the
  // hold is lifted.
  expect(db.getMessage(id)).toMatchObject({ status: 'sent', error: null });
  expect(db.holdOn(bo, campaignId)).toBeUndefined();
  expect(db.anyAgentEmailed(bo)?.id).toBe(id);
});

test('an e-mail that is sent while the disk is full is recorded once there is room', async () => {
  const { mailbox, draft, ask, outcome, db, sending } = senderAt(server());
  mailbox();
  const { id } = draft(person());
  const { setStatus } = db;
  // Only the last step fails, after the mail server has accepted the e-mail. Marking it as being
  // sent still works.
  const full = vi.spyOn(db, 'setStatus').mockImplementation((message, status, details) => {
    if (status === 'sent') throw new Error('database or disk is full');
    return setStatus(message, status, details);
  });
  await ask('email-send-now', { agentId: 'a', messageId: id });
  // The user is told the truth about the delivery even though the database could not take it down.
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
  // The job tries to record the result again, but the disk is still full, so the row stays at
  // 'sending'. It must not go back to 'approved', as that would allow a second e-mail.
  sending.jobs[0].run();
  expect(db.getMessage(id)?.status).toBe('sending');
  full.mockRestore();
  // With room on the disk, the same job completes the row, including the message id that later
  // answers refer to.
  sending.jobs[0].run();
  expect(db.getMessage(id)).toMatchObject({ status: 'sent', message_id_header: `<${id}@shop.example>` });
});

// Codes that begin with 5 are final and make the e-mail failed; those with 4 are temporary and
// leave it approved.
test.each([
  ['554 5.7.1', 'failed'],
  ['451 4.7.1', 'approved'],
])('an e-mail refused with %s was not sent: it is %s, and can be sent again', async (code, status) => {
  const { mailbox, draft, ask, outcome, db, campaignId } = senderAt(server());
  mailbox();
  const bo = person();
  const { id } = draft(bo);
  server().office.refusal = () => `${code} Looks like spam`;
  await ask('email-send-now', { agentId: 'a', messageId: id });
  expect(await outcome()).toEqual(['sending bo', expect.stringContaining('Looks like spam')]);
  expect(db.getMessage(id)?.status).toBe(status);
  // The server said no in plain words, so there is no doubt about the delivery and no hold on the
  // address. That is what allows the second request below.
  expect(db.replyProtection(bo, campaignId)).toBeNull();
  server().office.refusal = undefined;
  await ask('email-send-now', { agentId: 'a', messageId: id });
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test.each([
  { fault: 'whose password is refused', change: { secret_enc: 'x' }, error: /^Login failed/ },
  { fault: 'whose server is away', change: { smtp_port: 1 }, error: /^Could not reach the SMTP server/ },
  { fault: 'whose port cannot be', change: { smtp_port: 70_000 }, error: /^There is no such port/ },
  { fault: 'whose server is unknown', change: { smtp_host: 'no.invalid' }, error: /^Could not reach/ },
  { fault: 'without a network', change: { smtp_port: 1 }, error: /^There is no internet/, network: false },
])('a mailbox $fault is tried once, and all its e-mails wait', async ({ change, error, network = true }) => {
  const { mailbox, draft, ask, outcome, db, secrets, sending, host } = senderAt(server());
  vi.mocked(host.hasNetwork).mockResolvedValue(network);
  const account = mailbox();
  // Each row changes a single column. The password is a special case: it has to be encrypted with
  // the secrets of this setup, so the value in the table goes unused.
  const [column, value] = Object.entries(change)[0];
  db.getDb().run(
    `UPDATE email_accounts SET ${column} = ?`,
    column === 'secret_enc' ? secrets.encryptSecret('wrong') : value,
  );
  const [first, second, planned] = ['first', 'second', 'planned'].map((name) => draft(person(name)).id);
  for (const messageId of [first, second]) await ask('email-send-now', { agentId: 'a', messageId });
  // The first e-mail finds the fault, and the second is blocked with the same reason without a try
  // of its own. Cutting the ^ off the pattern lets it follow the name, so /^Login failed/ becomes
  // '^failed first Login failed'.
  expect(await outcome()).toEqual([
    'sending first',
    expect.stringMatching(new RegExp(`^failed first ${error.source.slice(1)}`)),
    expect.stringMatching(new RegExp(`^blocked second ${error.source.slice(1)}`)),
  ]);
  // The fault lies with the mailbox and not with the e-mails, so they keep their approval.
  expect([first, second].map((id) => db.getMessage(id)?.status)).toEqual(['approved', 'approved']);
  // Planned e-mails are not sent through this mailbox either, until something has changed.
  db.setSchedule(planned, new Date().toISOString());
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  db.getDb().run(
    'UPDATE email_accounts SET smtp_host = ?, smtp_port = ?, secret_enc = ?',
    server().host,
    server().ports.smtps,
    secrets.encryptSecret(server().password),
  );
  // Verifying the mailbox ends its pause. The two e-mails that were requested directly then leave
  // with the job as well, and the one that was tried before goes last.
  db.setAccountVerified(account);
  sending.jobs[0].run();
  expect(await outcome()).toEqual(
    ['planned', 'second', 'first'].flatMap((who) => [`sending ${who}`, `sent ${who}`]),
  );
});

// The gaps for a server that cannot be reached are 1, 2, 4 and 8 minutes, and 15 from then on: 0,
// 1, 3, 7, 15, 30, 45. A server that answers with a refusal is left alone for 15 minutes from the
// start.
test.each([
  { trouble: 'is away', tries: [0, 1, 3, 7, 15, 30, 45] },
  { trouble: 'refuses', refusal: '452 4.3.1 No room', tries: [0, 15, 30, 45] },
])('a mail server that $trouble is tried after $tries minutes', async ({ refusal, tries }) => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  mailbox();
  // The helper is declared further down, which works because this body runs after the file has
  // loaded. The second pair of brackets puts the refusal into effect.
  if (refusal) refusing('MAIL', refusal)();
  else db.getDb().run('UPDATE email_accounts SET smtp_port = 1');
  db.setSchedule(draft(person()).id, new Date().toISOString());
  const start = Date.now();
  const clock = vi.spyOn(Date, 'now');
  const tried: number[] = [];
  for (let minute = 0; tried.length < tries.length; minute++) {
    // The job runs once for each minute of the false clock, and a minute is noted only if the job
    // really took something up.
    clock.mockReturnValue(start + minute * MINUTE);
    sending.jobs[0].run();
    if (!sending.isSending()) continue;
    await outcome();
    tried.push(minute);
  }
  expect(tried).toEqual(tries);
  server().office.envelopeRefusal = undefined;
});

test('what was planned waits for the network, and leaves soon after it is back', async () => {
  const { mailbox, draft, outcome, db, sending, host } = senderAt(server());
  const hasNetwork = vi.mocked(host.hasNetwork).mockResolvedValue(false);
  mailbox();
  db.setSchedule(draft(person()).id, new Date().toISOString());
  // Whether there is a network is known a little after the job has returned. Waiting for the
  // latest answer makes sure that the next run can go by it.
  const isTried = async () => {
    sending.jobs[0].run();
    const isSending = sending.isSending();
    await hasNetwork.mock.results.at(-1)?.value;
    return isSending;
  };
  refusing('MAIL', '421 No route')();
  expect(await isTried()).toBe(true);
  // The server's own '421 No route' is not what the user gets to read: without a network, the
  // missing connection is the better explanation.
  expect(await outcome()).toContainEqual(expect.stringContaining('There is no internet connection'));
  server().office.envelopeRefusal = undefined;
  expect([await isTried(), await isTried()]).toEqual([false, false]);
  hasNetwork.mockResolvedValue(true);
  // The first run after the network is back only learns of it, and the second one sends.
  expect([await isTried(), await isTried()]).toEqual([false, true]);
  expect(await outcome()).toContain('sent bo');
});

test('a refused password is tried again after an hour, and its campaign says so', async () => {
  const { mailbox, draft, outcome, db, secrets, sending, campaignId } = senderAt(server());
  mailbox();
  db.getDb().run('UPDATE email_accounts SET secret_enc = ?', secrets.encryptSecret('wrong'));
  db.setSchedule(draft(person('bo')).id, new Date().toISOString());
  // Asks sending why the login was refused for this campaign. There is no reason before the first
  // try, and one right after it.
  const refusal = () => sending.refusedLogin({ id: campaignId, agent_id: 'a' });
  const isTried = async () => {
    sending.jobs[0].run();
    return sending.isSending() && (await outcome()).some((told) => told.startsWith('failed bo'));
  };
  expect([refusal(), await isTried(), refusal()]).toEqual([
    undefined,
    true,
    expect.stringMatching(/^Login failed/),
  ]);
  const now = Date.now();
  // Half an hour is too early for another try, and 66 minutes are enough. A wrong password is
  // tried far less often than a server that is away.
  const after = vi.spyOn(Date, 'now').mockReturnValue(now + HOUR / 2);
  expect(await isTried()).toBe(false);
  after.mockReturnValue(now + 1.1 * HOUR);
  expect(await isTried()).toBe(true);
});

test('whoever answers before an e-mail that was just sent gets its turn is named as the reason', async () => {
  const { mailbox, draft, ask, outcome, db } = senderAt(server());
  mailbox();
  const [first, second] = ['first', 'second'].map((name) => draft(person(name)));
  // Both e-mails have been requested by the time the first is delivered, so the second has already
  // been let in. The reply must therefore be noticed when its turn comes, and be named as the
  // reason.
  server().office.afterDelivery = () => {
    const email = db.getMessage(second.id)?.email ?? '';
    db.recordReplyDecision({ email, kind: 'unsubscribed', reason: 'They want no more emails.' });
  };
  for (const { id: messageId } of [first, second]) await ask('email-send-now', { agentId: 'a', messageId });
  const told = (await outcome()).at(-1);
  expect(told).toMatch(/^blocked second Not sent to second@.*\. This address is on the suppression list\.$/);
});

/**
 * Returns a function, so that a row of the table below can hold a refusal without applying it
 * while the file loads. The command is compared by its beginning: 'RCPT' refuses every recipient,
 * and 'RCPT TO:<full' just the one whose address begins with 'full'.
 */
const refusing = (command: string, answer: string) => () => {
  server().office.envelopeRefusal = (line) => (line.startsWith(command) ? answer : undefined);
};

test.each([
  {
    trouble: 'is away',
    error: 'Could not reach the SMTP server',
    again: 'within minutes',
    // A server that cannot be reached is tried again sooner than one that refuses, which is why
    // this row alone replaces the usual 15 minutes in the message.
    begins: (db: EmailStore) => db.getDb().run('UPDATE email_accounts SET smtp_port = 1'),
  },
  {
    trouble: 'has no room',
    error: 'No room',
    begins: refusing('MAIL', '452 4.3.1 No room'),
  },
  {
    trouble: 'takes no more this hour',
    error: 'Hourly limit exceeded',
    begins: refusing('RCPT', '451 4.7.1 Hourly limit exceeded'),
  },
  {
    trouble: 'takes no more today',
    error: 'Daily user sending limit exceeded',
    begins: refusing('RCPT', '550 5.4.5 Daily user sending limit exceeded'),
  },
  {
    trouble: 'refuses the text for now',
    error: 'Try again later',
    // This refusal comes after the text was handed over, the others before. As the server
    // answered, the e-mail is not in doubt and keeps its plan.
    begins() {
      server().office.refusal = () => '450 4.7.1 Try again later';
    },
  },
])(
  'planned e-mails are kept when a mail server $trouble',
  async ({ error, begins, again = 'every 15 minutes' }) => {
    const { mailbox, draft, outcome, db, sending } = senderAt(server());
    const account = mailbox();
    const ids = ['first', 'second'].map((name) => draft(person(name)).id);
    // The first was due nine minutes ago and the second eight, which settles their order.
    for (const [minute, id] of ids.entries()) db.setSchedule(id, isoTime(Date.now() - (9 - minute) * MINUTE));
    begins(db);
    sending.jobs[0].run();
    const told = [/^sending first/, /^failed first/, /^blocked second/].map((it) =>
      expect.stringMatching(it),
    );
    // One refusal is enough to pause the mailbox, so the second e-mail is not even offered to the
    // server.
    expect(await outcome()).toEqual(told);
    sending.jobs[0].run();
    expect(sending.isSending()).toBe(false);
    for (const id of ids) {
      // Both keep their approval and their time, or they would be lost from the plan. The error
      // says when the mailbox is tried again, also for the e-mail that was merely blocked.
      expect(db.getMessage(id)).toMatchObject({
        status: 'approved',
        scheduled_at: expect.any(String),
        error: expect.stringMatching(`^Your mailbox is tried again ${again}. .*${error}`),
      });
    }
    server().office.envelopeRefusal = undefined;
    server().office.refusal = undefined;
    db.getDb().run('UPDATE email_accounts SET smtp_port = ?', server().ports.smtps);
    // The pause of the mailbox is over.
    db.setAccountVerified(account);
    sending.jobs[0].run();
    // The e-mail that was refused goes behind the one that has not been tried, although it was due
    // earlier.
    expect(await outcome()).toEqual(['sending second', 'sent second', 'sending first', 'sent first']);
  },
);

test('a recipient whose mailbox is full does not delay other planned e-mails', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  mailbox();
  const ids = ['full', 'good'].map((name) => draft(person(name)).id);
  for (const [minute, id] of ids.entries()) db.setSchedule(id, isoTime(Date.now() - (9 - minute) * MINUTE));
  // Only this recipient is refused, and the answer speaks of their mailbox and not of the
  // sender's. So the sender's mailbox is not paused, and the next e-mail leaves in the same run.
  refusing('RCPT TO:<full', '452 4.2.2 Mailbox full')();
  sending.jobs[0].run();
  expect(await outcome()).toEqual([
    'sending full',
    expect.stringMatching(/^failed full .*Mailbox full/),
    'sending good',
    'sent good',
  ]);
  expect(db.getMessage(ids[0])?.status).toBe('failed');
});

test('an address that the mail server refuses at once counts as bounced', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  mailbox();
  const { id } = draft(person('gone'));
  db.setSchedule(id, new Date().toISOString());
  refusing('RCPT TO:<gone', '550 5.1.1 No such user')();
  sending.jobs[0].run();
  expect(await outcome()).toEqual(['sending gone', expect.stringMatching(/^failed gone .*No such user/)]);
  const { status, email } = db.getMessage(id) ?? {};
  // An unknown user is final for the address: it goes on the suppression list and the e-mail is
  // cancelled. A daily limit is also refused with 550, but there the e-mail stays planned, so the
  // first digits alone do not decide.
  expect([status, db.isSuppressed(email)?.reason]).toEqual(['cancelled', 'bounced']);
});

test('a planned e-mail also waits when the mail server is too slow before it has the text', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  mailbox();
  const { id } = draft(person());
  db.setSchedule(id, new Date().toISOString());
  const { setStatus } = db;
  vi.spyOn(db, 'setStatus').mockImplementation((message, status, details) => {
    // Lets the time run out right after the e-mail was marked as being sent, when the server does
    // not have the text yet. The microtask waits until the status is stored. Nothing can have been
    // delivered, so unlike after the silence further up, the plan stays and no hold is needed.
    if (status === 'sending') queueMicrotask(() => giveUp());
    return setStatus(message, status, details);
  });
  sending.jobs[0].run();
  expect(await outcome()).toContainEqual(expect.stringContaining('The mail server stopped responding'));
  expect(db.getMessage(id)).toMatchObject({ status: 'approved', scheduled_at: expect.any(String) });
});

test.each([
  ['was never reached', null],
  ['does not accept the login any more', '2026-01-01T00:00:00.000Z'],
])('a mailbox that %s is not tried every half minute for a planned e-mail', async (_, verifiedAt) => {
  let calls = 0;
  // A server that turns every caller away with its first line and counts them. Port 0 lets the
  // system choose a free one.
  const closed = createServer((socket) => {
    calls++;
    socket.end('554 No service here\r\n');
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void closed.close());
  await once(closed, 'listening');
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  mailbox();
  const { port } = closed.address() as AddressInfo;
  // Encryption is switched off for this mailbox, because the little server speaks plain text and
  // its refusal could not be read otherwise.
  db.getDb().run(
    `UPDATE email_accounts SET verified_at = ?, smtp_host = '127.0.0.1', smtp_port = ?, smtp_secure = 0`,
    verifiedAt,
    port,
  );
  const { id } = draft(person());
  db.setSchedule(id, new Date().toISOString());
  sending.jobs[0].run();
  expect(await outcome()).toContainEqual(expect.stringMatching(/^failed bo .*No service here/));
  expect(db.getMessage(id)).toMatchObject({ status: 'approved', scheduled_at: expect.any(String) });
  sending.jobs[0].run();
  // The count shows that the second run did not connect at all, whether or not the mailbox had
  // ever been verified.
  expect([sending.isSending(), calls]).toEqual([false, 1]);
});

test('if the mail server closes the connection, only one planned e-mail is unconfirmed, not all of them', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  const account = mailbox();
  const ids = ['first', 'second'].map((name) => draft(person(name)).id);
  for (const id of ids) db.setSchedule(id, new Date().toISOString());
  server().office.afterDelivery = () => server().wire.cut();
  sending.jobs[0].run();
  expect(await outcome()).toEqual(['sending first', expect.stringMatching(/^failed first/)]);
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  // Only the first e-mail had reached the server, so it alone is in doubt and counts as failed.
  // The pause of the mailbox keeps the second from running into the same accident.
  expect(ids.map((id) => db.getMessage(id)?.status)).toEqual(['failed', 'approved']);
  server().office.afterDelivery = undefined;
  db.setAccountVerified(account);
  sending.jobs[0].run();
  // The unconfirmed e-mail is not taken up again, even though the mailbox works.
  expect(await outcome()).toEqual(['sending second', 'sent second']);
});

test('stopping also stops e-mails that only wait for their mail server', async () => {
  const { mailbox, draft, ask, outcome, db, sending } = senderAt(server());
  mailbox();
  const ids = ['first', 'second'].map((name) => draft(person(name)).id);
  for (const id of ids) db.setSchedule(id, new Date().toISOString());
  db.getDb().run('UPDATE email_accounts SET smtp_port = 1');
  sending.jobs[0].run();
  await outcome();
  // At this moment nothing is being sent. The request still has to find the e-mails that wait for
  // a later try, or they would leave after the user had stopped everything.
  await ask('email-send-cancel', undefined);
  db.getDb().run('UPDATE email_accounts SET smtp_port = ?', server().ports.smtps);
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  // The note replaces the one about trying again, for the e-mail that was tried and for the one
  // that was only blocked.
  expect(ids.map((id) => db.getMessage(id)?.error)).toEqual(['Sending was stopped.', 'Sending was stopped.']);
});

test('an e-mail for which the mail server always closes the connection does not delay others', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  const account = mailbox();
  const bad = person('bad');
  // Just one recipient is refused, but with 421, which also closes the connection. That looks like
  // trouble with the server, so the mailbox is paused and the good e-mail has to wait for one
  // round.
  server().office.refusal = (_, to) => (to.includes(bad) ? '421 4.7.0 Not now' : undefined);
  for (const [minute, email] of [bad, person('good')].entries()) {
    db.setSchedule(draft(email).id, isoTime(Date.now() - (9 - minute) * MINUTE));
  }
  sending.jobs[0].run();
  expect(await outcome()).toEqual([
    'sending bad',
    expect.stringMatching(/^failed bad/),
    expect.stringMatching(/^blocked good/),
  ]);
  // The pause of the mailbox is over.
  db.setAccountVerified(account);
  sending.jobs[0].run();
  // After the pause the e-mail that has not been tried goes first. If the order went by the
  // planned time alone, the bad one would close the connection again before the good one had its
  // turn.
  expect(await outcome()).toEqual([
    'sending good',
    'sent good',
    'sending bad',
    expect.stringMatching(/^failed bad/),
  ]);
});

test('an e-mail that is never accepted does not delay others forever, whatever was tried before', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  const account = mailbox();
  for (const [minute, name] of ['bad', 'good'].entries()) {
    db.setSchedule(draft(person(name)).id, isoTime(Date.now() - (9 - minute) * MINUTE));
  }
  const tried: string[] = [];
  // Two rounds refuse everybody, and two refuse only the bad address. After the first two, both
  // e-mails have been tried once.
  for (const refused of ['RCPT', 'RCPT', 'RCPT TO:<bad', 'RCPT TO:<bad']) {
    refusing(refused, '451 4.7.1 Try again later')();
    // The pause of the mailbox is over.
    db.setAccountVerified(account);
    sending.jobs[0].run();
    tried.push((await outcome())[0]);
  }
  // The turns alternate because the one tried last goes to the back. In the third round the bad
  // e-mail pauses the mailbox again, and in the fourth the good one gets through.
  expect(tried).toEqual(['sending bad', 'sending good', 'sending bad', 'sending good']);
});

test('a planned e-mail that is stopped while its mail server is down is not sent', async () => {
  const { mailbox, draft, ask, outcome, db, sending } = senderAt(server());
  mailbox();
  const { id } = draft(person());
  db.setSchedule(id, new Date().toISOString());
  db.getDb().run('UPDATE email_accounts SET smtp_port = 1');
  const { setStatus } = db;
  vi.spyOn(db, 'setStatus').mockImplementation((message, status, details) => {
    // The stop arrives while the sender is still trying to reach the server. The e-mail is already
    // marked as being sent, so the failure that follows must not put it back into the plan.
    if (status === 'sending') queueMicrotask(() => void ask('email-send-cancel', undefined));
    return setStatus(message, status, details);
  });
  sending.jobs[0].run();
  await outcome();
  db.getDb().run('UPDATE email_accounts SET smtp_port = ?', server().ports.smtps);
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  // The approval stays, but the reason is the stop and not the server that was down, which would
  // promise another try.
  expect(db.getMessage(id)).toMatchObject({ status: 'approved', error: 'Sending was stopped.' });
});

test('without the keychain no password can be read, and nothing is sent', async () => {
  const { mailbox, draft, ask, outcome, db } = senderAt(server());
  mailbox();
  db.getDb().run("UPDATE email_accounts SET secret_enc = 'cGxhaW4='");
  await ask('email-send-now', { agentId: 'a', messageId: draft(person()).id });
  // The reason given is the stored password, not a login that the server refused, so the user
  // knows where to look.
  expect(await outcome()).toContainEqual(expect.stringContaining('The stored password cannot be read'));
});

/**
 * What can happen while an e-mail waits for its inbox to be checked, or in the last moment before it is sent.
 */
const CHANGES = {
  'is skipped': ({ db, id }) => db.setStatus(id, 'skipped'),
  'goes back to review': ({ db, id }) => db.setStatus(id, 'pending_review'),
  'gets another text': ({ db, id }) => db.updateDraft(id, { bodyText: 'Better' }),
  'gets another recipient': ({ db, prospectId }) => db.updateProspectEmail(prospectId, person('other')),
  'is answered': ({ db, bo }) =>
    db.recordReplyDecision({ email: bo, kind: 'unsubscribed', reason: 'No more.' }),
  'is put off': ({ db, id }) => db.setSchedule(id, '2099-01-01T10:00:00.000Z'),
  'is stopped': ({ ask }) => ask('email-send-cancel', undefined),
  'belongs to somebody who signs out': ({ user }) => {
    // Signing out leaves the row untouched, so sending has to ask for this itself and cannot rely
    // on the status in the database.
    user.isSignedOut = true;
  },
} satisfies Record<
  string,
  (setup: ReturnType<typeof senderAt> & { id: string; prospectId: string; bo: string }) => unknown
>;

// Eight changes at two moments make sixteen tests.
test.each(
  Object.keys(CHANGES).flatMap((change) =>
    ['before it is taken up', 'at the last moment'].map((when) => [change, when]),
  ),
)('an e-mail that %s %s is not sent', async (change, when) => {
  const setup = senderAt(server());
  const { mailbox, draft, ask, outcome, db, inbox } = setup;
  mailbox();
  const bo = person();
  const drafted = draft(bo);
  const happen = () => CHANGES[change as keyof typeof CHANGES]({ ...setup, ...drafted, bo });
  const { checkSend } = inbox;
  if (when === 'at the last moment') {
    // The change is put off to a microtask, so the check still gives its answer for the old state
    // and the change falls just behind it. Once the e-mail is marked as being sent, further checks
    // pass through and do not cause the change again.
    inbox.checkSend = (message, account) => {
      const answer = checkSend(message, account);
      if (db.getMessage(drafted.id)?.status === 'sending') return answer;
      // Right after this, the e-mail is marked as being sent.
      queueMicrotask(happen);
      return answer;
    };
  } else {
    // Here the change comes while the e-mail waits for its inbox, before the check. The short
    // sleep makes it a real wait, so sending has to look at the row afresh when it goes on.
    inbox.beforeSend = async (message, account) => {
      happen();
      await sleep(1);
      return checkSend(message, account.id);
    };
  }
  await ask('email-send-now', { agentId: 'a', messageId: drafted.id });
  const told = await outcome();
  // Blocked, and not failed: the e-mail was held back on purpose, and no delivery went wrong.
  expect(told.at(-1)).toMatch(/^blocked /);
  expect(await server().letters(bo)).toEqual([]);
  const { status, error } = db.getMessage(drafted.id) ?? {};
  // An e-mail left at 'sending' could not be changed or sent again by the user.
  expect(status).not.toBe('sending');
  expect(error ?? '').not.toMatch(/SMTP/);
});

// Two computers send from the same mailbox, and its owner also writes by hand. Each computer knows only of its
// own e-mails; the folder with sent mail shows them all.

import { createRequire } from 'node:module';
import { ImapFlow } from 'imapflow';
import { expect, test, vi } from 'vitest';
import { createInbox } from '../../../src/email/inbox/inbox.ts';
import { DAY } from '../../../src/shared/shared.ts';
import { isoTime } from '../../../src/store/store.ts';
import { answerTo, letter } from '../inbox/letters.ts';
import { mailServer, senderAt } from './setup.ts';

// Only setTimeout is replaced; the other timers stay as they are. The inner call is the global
// timer and not this replacement, so a pause of 3000 ms ends after about 3 ms and still gives its
// value.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  // Pauses take only a thousandth of the time.
  setTimeout: (ms = 0, value?: unknown) => new Promise((done) => setTimeout(done, ms / 1000, value)),
}));

const server = mailServer();
/**
 * Counts up with each mailbox, so that tests on the one shared server have their own addresses and
 * never count each other's mail.
 */
let shops = 0;

/** A new mailbox, whose server keeps a copy of each mail that it sends. */
function sharedMailbox() {
  const address = `ada${++shops}@shop.example`;
  const bo = `bo@pots${shops}.example`;

  // Puts a message into the Sent folder over IMAP, as a mail program does. The folder files it
  // under the time `at`, so a test can also place a mail in the past.
  async function keep(message: string, at = new Date()): Promise<void> {
    const { host, ports, password: pass } = server();
    const client = new ImapFlow({
      host,
      port: ports.imaps,
      secure: true,
      auth: { user: address, pass },
      logger: false,
    });
    await client.connect();
    await client.append('Sent', message, [], at);
    await client.logout();
  }
  // There is one hook for the whole server. Each new shared mailbox replaces it, and a test that
  // wants another behaviour has to set it after calling sharedMailbox.
  server().office.afterDelivery = (message) => keep(message);

  /** A computer with its own copy of the application. */
  function computer() {
    const sender = senderAt(server());
    const { db, secrets, host, inbox } = sender;
    const accountId = sender.mailbox(address);
    const imap = 'UPDATE email_accounts SET imap_host = ?, imap_port = ?, imap_secure = 1';
    // Has no WHERE, so it switches on reading for every mailbox in the database of this computer.
    db.getDb().run(imap, server().host, server().ports.imaps);
    const services = { db, secrets, env: {}, openAddress: async () => true, neverOnLinkedin() {} };
    const { beforeSend, checkSend } = createInbox(host, services);
    // The functions are copied into the existing object instead of replacing it, so whatever
    // already holds a reference to that object calls the real checks from now on.
    Object.assign(inbox, { beforeSend, checkSend });
    return {
      ...sender,
      accountId,
      /** Writes to Bo, and returns what became of it. */
      async write(more: Parameters<typeof sender.draft>[1] = {}) {
        // `more` comes last, so a test can override the mailbox or turn the draft into a
        // follow-up.
        const { id, prospectId } = sender.draft(bo, { accountId, ...more });
        const send = async () => {
          await sender.ask('email-send-now', { agentId: 'a', messageId: id });
          // A computer can write several times in one test, so only the latest outcome belongs to
          // this e-mail.
          return (await sender.outcome()).at(-1);
        };
        // `told` is the result of the first attempt. `send` tries the same message again, and
        // `status` reads the database at the time of the call, so both can be used after a test
        // has changed something.
        return { id, prospectId, told: await send(), send, status: () => db.getMessage(id)?.status };
      },
    };
  }

  return {
    bo,
    keep,
    computer,
    // The headers are merged after `more` is spread. Otherwise a test that passes a header of its
    // own would lose the To line, and the mail would no longer be addressed to Bo.
    byHand: (more: Parameters<typeof letter>[0] = {}, to = bo) =>
      letter({ from: `Ada <${address}>`, ...more, headers: { To: `Bo <${to}>`, ...more?.headers } }),
    /** Bo answers a mail. */
    answer: (id: string, body: string) =>
      server().deliver(address, answerTo(`<${id}@shop.example>`, { from: `Bo <${bo}>`, body })),
    arrived: async () => (await server().letters(bo)).length,
  };
}

/**
 * Only the beginning of the message, so tests compare it with toContain.
 */
const WRITTEN = 'blocked bo This person has got another email from your mailbox since';

test('a second computer writes to nobody who has got a first e-mail from the other one', async () => {
  const { computer, arrived, bo } = sharedMailbox();
  const [one, other] = [computer(), computer()];
  expect((await one.write()).told).toBe('sent bo');
  // The database of this computer knows nothing of the first e-mail. Only the copy in the Sent
  // folder can tell it.
  const second = await other.write();
  expect(second.told).toBe(`failed bo ${bo} was already emailed, as your sent mail shows`);
  expect(second.status()).toBe('cancelled');
  expect(await arrived()).toBe(1);
  // The user allows second e-mails after some days.
  other.db.updateCampaign(other.campaignId, { allowRecontact: true, recontactCooldownDays: 0 });
  expect((await other.write()).told).toBe('sent bo');
});

test('only one of two computers sends a follow-up, until the user has looked', async () => {
  const { computer, keep, byHand, arrived } = sharedMailbox();
  const { write, db, campaignId } = computer();
  const first = await write();
  // The parent and a step above 0 make this a follow-up, which is expected to go to somebody who
  // was already written to.
  const following = { prospectId: first.prospectId, parentMessageId: first.id, sequenceStep: 1 };
  const address = db.getMessage(first.id)?.sent_from;
  // A newsletter with such a header does not hold back a follow-up, as a test below shows. Here
  // the header names the very address that sent the first e-mail, and the mail still counts as one
  // written to Bo.
  const headers = { 'List-Unsubscribe': `<mailto:${address}?subject=unsubscribe>` };
  await keep(byHand({ headers }));
  const followUp = await write(following);
  expect(followUp.told).toContain(WRITTEN);
  // A first e-mail to somebody already written to is cancelled, but a blocked follow-up stays
  // approved, so the same message can leave once the hold is released.
  expect(followUp.status()).toBe('approved');
  db.releaseReplyHold(db.getMessage(first.id)?.email, campaignId);
  expect(await followUp.send()).toBe('sent bo');
  expect(await arrived()).toBe(2);
});

test('who has asked one computer for no more e-mail gets none from the other', async () => {
  const { computer, arrived, answer } = sharedMailbox();
  // Many servers keep no copy of what they send.
  server().office.afterDelivery = undefined;
  const [one, other] = [computer(), computer()];
  const first = await one.write();
  // Nothing is in the Sent folder, so this answer in the shared inbox is the only trace from which
  // the other computer can learn of the request.
  answer(first.id, 'Please remove me from your list.');
  const second = await other.write();
  expect(second.told).toContain('Recipient requested no further outreach.');
  expect(second.status()).toBe('cancelled');
  expect(await arrived()).toBe(1);
});

test('who has only written before gets the e-mail, and who was taken off the suppression list, too', async () => {
  const { bo, computer, answer } = sharedMailbox();
  const { write, db } = computer();
  // Neither answer refers to an e-mail of the application. The first contains the word "stop" in a
  // friendly sentence; the second is a request.
  answer('an-order', 'Thank you, the pots have come. Please stop by when you are in town.');
  answer('a-newsletter', 'Unsubscribe');
  expect((await write()).told).toContain('no further outreach');
  // The request is still in the inbox. Taking the person off the list has to outweigh it, or the
  // next check would add the person again.
  db.removeSuppression(bo);
  expect((await write()).told).toBe('sent bo');
});

const NOW = new Date();
/**
 * Both times are fixed when the module loads. The test below dates the first e-mail one day back,
 * which lies between them: three days ago, one day ago, now.
 */
const BEFORE = new Date(Date.now() - 3 * DAY);

test.each([
  ['a mail that the user wrote since', {}, '', NOW, WRITTEN],
  ['a mail that the user wrote before', {}, '', BEFORE, 'sent bo'],
  ['a newsletter', { headers: { 'List-Unsubscribe': '<https://news.example/leave>' } }, '', NOW, 'sent bo'],
  ['a mail to somebody with a similar address', {}, 'a', NOW, 'sent bo'],
])('%s decides whether the next e-mail leaves', async (_, more, prefix, at, told) => {
  const { bo, computer, keep, byHand } = sharedMailbox();
  const { write, db } = computer();
  const { id: parentMessageId, prospectId } = await write();
  // Without this step the first e-mail would be as new as the mail written by hand, and "since"
  // and "before" could not be told apart.
  db.getDb().run('UPDATE messages SET sent_at = ?', isoTime(Date.now() - DAY));
  // With the prefix "a" the mail goes to abo@…, which contains the whole address of Bo. A search
  // on an IMAP server matches parts of an address, so its hits have to be compared exactly.
  await keep(byHand(more, prefix + bo), at);
  expect((await write({ prospectId, parentMessageId, sequenceStep: 1 })).told).toContain(told);
});

test('a server that changes the ids of e-mails does not look like a second computer', async () => {
  const { computer, keep } = sharedMailbox();
  // The copy in the Sent folder gets another id than the one the computer has recorded, so
  // comparing ids alone would take its own e-mail for a foreign one.
  server().office.afterDelivery = (message) =>
    keep(message.replace(/^Message-ID:.*$/im, 'Message-ID: <new@id>'));
  const { write } = computer();
  const { id: parentMessageId, prospectId } = await write();
  expect((await write({ prospectId, parentMessageId, sequenceStep: 1 })).told).toBe('sent bo');
});

test('while the sent mail cannot be searched, an e-mail waits and says why', async () => {
  const { computer, arrived } = sharedMailbox();
  // A package can exist twice in one process, once for import and once for require. The spy works
  // only on the class that the code under test uses.
  const used = createRequire(import.meta.url)('imapflow') as typeof import('imapflow');
  const search = vi.spyOn(used.ImapFlow.prototype, 'search');
  // ImapFlow reports a search that did not work as false, which is not the same as an empty
  // result. Here searches by sender fail, and others find nothing.
  search.mockImplementation(async (wanted) => (wanted.from ? false : []));
  const { write } = computer();
  const { told, status, send } = await write();
  expect([told, status()]).toEqual([
    expect.stringContaining('blocked bo Your mailbox could not be'),
    'approved',
  ]);
  // The message was left approved, so after the search works again the same one is sent, and Bo
  // gets it once.
  search.mockRestore();
  expect(await send()).toBe('sent bo');
  expect(await arrived()).toBe(1);
});

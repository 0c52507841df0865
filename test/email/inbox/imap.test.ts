/*
 * Runs the IMAP reader against a local mail server: which mails it picks, how it decodes them,
 * which folders it visits, and how it resumes or ends early. The server is shared by all tests,
 * but `mailbox` creates a new address for each call, so they do not see each other's mail. Its
 * `sync` hands the state committed last back to the reader, which lets a test sync twice and
 * expect nothing the second time. Parts of the sync context can be replaced for a single call, and
 * that is how tests interrupt it, cancel it or move the date limit.
 */
import { ImapFlow } from 'imapflow';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createImapReader, type ImapState } from '../../../src/email/inbox/imap/imap.ts';
import type { InboundMessage } from '../../../src/email/inbox/message.ts';
import type { InboxSyncContext } from '../../../src/email/inbox/reader.ts';
import type { StoredEmailAccount } from '../../../src/email/store/store.ts';
import { DAY } from '../../../src/shared/shared.ts';
import { type MailServer, startMailServer } from '../../doubles/mail/mail.ts';
import { openWire } from '../../doubles/mail/wire.ts';
import { answerTo, bounce, letter } from './letters.ts';
import { indexSent } from './sent-index.ts';

let mail: MailServer;
beforeAll(async () => {
  mail = await startMailServer();
});
afterAll(() => mail.close());

const OURS = '<m1@shop.example>';
const SENT = indexSent([
  {
    id: 'm1',
    campaign_id: 'c',
    prospect_id: 'p',
    email: 'bob@cafe.example',
    subject: 'Pots',
    message_id_header: OURS,
    sent_at: null,
    created_at: new Date().toISOString(),
  },
]);

/**
 * The accounts below hold the password as plain text, so decrypting just passes it through.
 */
const reader = createImapReader({ decryptSecret: ({ secret_enc }) => String(secret_enc) });
let mailboxes = 0;

/** Creates a new mailbox, and its account in the application. */
function mailbox(more: Partial<StoredEmailAccount> = {}) {
  const address = `ada${++mailboxes}@shop.example`;
  const account = {
    from_email: address,
    imap_host: mail.host,
    imap_port: mail.ports.imaps,
    imap_secure: 1,
    username: address,
    secret_enc: mail.password,
    inbox_username: null,
    inbox_secret_enc: null,
    inbox_folders_json: null,
    ...more,
  };
  let state: Partial<ImapState> = {};
  // Overrides in `more` replace the defaults. With a `commit` of its own, a test must keep the
  // state itself, and the returned list stays empty.
  const sync = async (more: Partial<InboxSyncContext<ImapState>> = {}) => {
    const found: InboundMessage[] = [];
    await reader.sync(account, {
      state,
      since: new Date(Date.now() - DAY).toISOString(),
      sent: () => SENT,
      check() {},
      onCancel() {},
      commit(messages, reached) {
        found.push(...messages);
        // Copied, so that the saved state stays as it was at this commit even if the reader goes
        // on changing its object.
        state = structuredClone(reached);
      },
      ...more,
    });
    return found;
  };
  return {
    address,
    account,
    sync,
    // A function, because `commit` replaces the object. It returns the live state, which some
    // tests change in place before the next sync.
    state: () => state,
    deliver: (text: string) => mail.deliver(address, text),
  };
}

const READ = { text: expect.stringContaining('tell me more'), from: 'bob@cafe.example', isReport: false };

test('only mail that can be an answer is read, and nothing twice', async () => {
  const { deliver, sync, address, state } = mailbox();
  deliver(letter({ from: 'news@other.example' }));
  // Has the right reference but comes from the mailbox's own address, so it is no answer.
  deliver(letter({ from: `Me <${address}>`, headers: { References: OURS } }));
  // The display name looks like another address. The one in angle brackets is the sender.
  deliver(letter({ from: '"eve@evil.example" <BOB@cafe.example>', messageId: '<a@b>' }));
  // An unknown sender who refers to our mail is read too. The subject arrives encoded and is
  // expected as "Café".
  deliver(answerTo(OURS, { from: 'carl@cafe.example', subject: '=?utf-8?Q?Caf=C3=A9?=', messageId: null }));
  expect(await sync()).toMatchObject([
    { ...READ, from: 'BOB@cafe.example', providerId: 'mid:<a@b>' },
    { ...READ, from: 'carl@cafe.example', subject: 'Café', references: [OURS] },
  ]);
  // The position also moves past the two mails that were left out, or they would be looked at
  // again in every sync.
  expect(state().folders?.INBOX.uid).toBe(4);
  expect(await sync()).toEqual([]);
  deliver(letter());
  expect(await sync()).toMatchObject([READ]);
  // The four mails from before and the new one: reading removes nothing from the server.
  expect((await mail.letters(address)).length).toBe(5);
});

/**
 * The first part has no headers, which makes it plain text by default. If it is empty, the text
 * has to come from the HTML part.
 */
const alternatives = (plain: string, html: string) =>
  answerTo(OURS, {
    headers: { 'Content-Type': 'multipart/alternative; boundary=x' },
    body: `--x\r\n\r\n${plain}\r\n--x\r\nContent-Type: text/html\r\n\r\n${html}\r\n--x--`,
  });

// Some rows are about size. The long text has 630,000 characters (21 times 30,000) and is given up
// as automatic, while the attachment of about 10 MB is skipped and the short text beside it is
// still read. Others are malformed: a boundary with an unclosed quote, or two From headers, of
// which the first counts.
test.each<[string, string, Partial<InboundMessage>]>([
  [
    'an HTML e-mail is read without its quotes',
    alternatives(
      '',
      '<html><head><style>p{}</style></head><body><p>Caf&eacute;?</p><div class="gmail_quote">stop</div></body></html>',
    ),
    { text: expect.stringMatching(/^Café\?\s*$/) },
  ],
  [
    'another character set is decoded',
    answerTo(OURS, {
      headers: { 'Content-Type': 'text/plain; charset=windows-1251', 'Content-Transfer-Encoding': 'base64' },
      body: Buffer.from([0xd1, 0xf2, 0xee, 0xef]).toString('base64'),
    }),
    { text: expect.stringContaining('Стоп') },
  ],
  [
    'a text that is too long counts as automatic',
    answerTo(OURS, { body: 'Yes, please call me. '.repeat(30_000) }),
    { text: '', autoSubmitted: 'auto-generated' },
  ],
  [
    'an attachment of many megabytes is skipped',
    answerTo(OURS, {
      headers: { 'Content-Type': 'multipart/mixed; boundary=x' },
      body: `--x\r\n\r\nSee the plan, tell me more.\r\n--x\r\nContent-Type: text/plain; name=plan.txt\r\nContent-Disposition: attachment\r\n\r\n${'stop\r\n'.repeat(1_700_000)}--x--`,
    }),
    { text: expect.stringMatching(/^See the plan, tell me more\.\s*$/), autoSubmitted: undefined },
  ],
  [
    'an e-mail with very many parts counts as automatic',
    answerTo(OURS, {
      headers: { 'Content-Type': 'multipart/mixed; boundary=x' },
      body: `${'--x\r\n\r\nHi\r\n'.repeat(2_000)}--x--`,
    }),
    { autoSubmitted: 'auto-generated' },
  ],
  [
    'an e-mail that ends in the middle of a part is read',
    answerTo(OURS, {
      headers: { 'Content-Type': 'multipart/mixed; boundary="x' },
      body: '--x\r\nContent-Type: multipart/alternative; boundary=y\r\n\r\n--y\r\n\r\nStop',
    }),
    {},
  ],
  [
    'endless headers that contradict each other are read',
    answerTo(OURS, {
      headers: {
        From: 'bob@cafe.example\r\nFrom: eve@evil.example',
        'X-Spam': 'x'.repeat(3_000_000),
        References: `${OURS} ${'<a@b> '.repeat(500_000)}`,
        Precedence: 'bulk',
      },
    }),
    { from: 'bob@cafe.example' },
  ],
  [
    'a bounce is read with the id of the e-mail that came back',
    bounce({ messageId: OURS, to: 'bob@cafe.example' }),
    {
      isReport: true,
      dsn: [{ recipient: 'bob@cafe.example', status: '5.1.1', action: 'failed', originalMessageId: OURS }],
      text: expect.not.stringContaining('unsubscribe'),
    },
  ],
])('%s', async (_, text, expected) => {
  const { deliver, sync } = mailbox();
  deliver(text);
  // An ordinary letter follows each difficult one, to show that the connection is still in step
  // and the next mail is read correctly.
  deliver(letter());
  const [first, second] = await sync();
  expect(first).toMatchObject(expected);
  expect(second).toMatchObject(READ);
});

test('all folders except for those with sent mail are read, or those that were chosen', async () => {
  const { account, sync } = mailbox();
  // The folder for sent mail is missing from the list, as it holds no answers.
  expect(await reader.test(account)).toEqual(['INBOX', 'Junk', 'Trash']);
  account.inbox_folders_json = '["Junk"]';
  await sync();
  // A chosen folder that does not exist fails the sync. Skipping it silently would hide that
  // answers are no longer read.
  account.inbox_folders_json = '["Junk", "Gone"]';
  await expect(sync()).rejects.toThrow(
    'A selected inbox folder is unavailable. Review the folder selection.',
  );
});

test.each([
  ['the spam folder of the server', 'Junk'],
  ['the trash, which may contain what the user read elsewhere,', 'Trash'],
])('%s is read too, when it contains something new', async (_, folder) => {
  const { address, deliver, sync, state } = mailbox();
  // The first sync notes the folder as empty, with position 0. What arrives there later is
  // therefore new.
  await sync();
  const before = state().folders?.[folder];
  expect(before?.uid).toBe(0);
  deliver(letter());
  // A second client acts as the user's own mail program and moves the letter before the reader has
  // seen it in the inbox.
  const client = new ImapFlow({
    host: mail.host,
    port: mail.ports.imaps,
    secure: true,
    auth: { user: address, pass: mail.password },
    logger: false,
  });
  await client.connect();
  await client.mailboxOpen('INBOX');
  // `1` is the sequence number of the only mail in the inbox. In the target folder it gets a new
  // uid, which is also 1 there.
  await client.messageMove('1', folder);
  await client.logout();
  expect(await sync()).toMatchObject([READ]);
  expect(state().folders?.[folder].uid).toBe(1);
  expect(await sync()).toEqual([]);
});

test('a folder whose messages were renumbered is read again from the beginning', async () => {
  const { deliver, sync, state } = mailbox();
  deliver(letter());
  await sync();
  // The validity differs from the server's, so uid 900 says nothing about the current numbering.
  // Continuing after 900 would miss the letter, whose uid is far lower.
  state().folders = { INBOX: { validity: '1', uid: 900 } };
  expect(await sync()).toMatchObject([READ]);
  state().folders = { INBOX: { validity: '1', uid: 900 } };
  // Reading from the beginning still respects `since`. With a limit three days ahead, the old
  // letter is not returned again.
  expect(await sync({ since: new Date(Date.now() + 3 * DAY).toISOString() })).toEqual([]);
});

test('an e-mail whose list of parts is too long is left out, and those after it are read', async () => {
  const { deliver, sync } = mailbox();
  // Each part carries a parameter of over 900 characters. With 9,000 parts, the description of the
  // structure alone exceeds 8 MB, before any content is read.
  const part = (_: unknown, index: number) =>
    `--x\r\nContent-Type: text/plain; x="${'y'.repeat(900)}${index}"\r\n\r\nHi\r\n`;
  const headers = { 'Content-Type': 'multipart/mixed; boundary=x' };
  deliver(letter());
  expect(await sync()).toMatchObject([READ]);
  deliver(answerTo(OURS, { headers, body: `${Array.from({ length: 9_000 }, part).join('')}--x--` }));
  deliver(letter());
  expect(await sync()).toMatchObject([READ]);
  // The position has moved past the mail that was left out. Otherwise each sync would run into it
  // again.
  expect(await sync()).toEqual([]);
});

test('an interrupted sync continues where it stopped', async () => {
  const { deliver, sync, state } = mailbox();
  for (let i = 0; i < 120; i++) deliver(letter());
  let pages = 0;
  // Throws once two pages are committed, so the sync breaks off between pages and not within one.
  const check = () => {
    if (pages === 2) throw new Error('Inbox connection changed.');
  };
  const commit: InboxSyncContext<ImapState>['commit'] = (_, reached) => {
    pages++;
    // Writes into the live object, because this `commit` takes the place of the one that assigns
    // the state.
    Object.assign(state(), structuredClone(reached));
  };
  await expect(sync({ check, commit })).rejects.toThrow('changed');
  // Two pages of 50 are done. The next sync returns exactly the other 20 of the 120, none lost and
  // none twice.
  expect(state().folders?.INBOX.uid).toBe(100);
  expect((await sync()).length).toBe(20);
});

test('the password is never sent without encryption', async () => {
  // The port without TLS still works, provided the connection is encrypted before the login.
  const encrypted = mailbox({ imap_port: mail.ports.imap, imap_secure: 0 });
  expect(await reader.test(encrypted.account)).toContain('INBOX');
  // An attacker in between can hide that the server supports encryption.
  const heard: string[] = [];
  const { createServer } = await import('node:net');
  // This server offers a login but no STARTTLS, and says OK to whatever it is sent. The reader has
  // to stop by itself.
  const server = createServer((socket) => {
    socket.write('* OK ready\r\n');
    socket
      .on('error', () => {})
      .on('data', (data) => {
        heard.push(String(data));
        // An IMAP answer must repeat the tag of its command, or the client would wait for it
        // forever.
        const [tag] = String(data).split(' ');
        socket.write(`* CAPABILITY IMAP4rev1 AUTH=PLAIN\r\n${tag} OK done\r\n`);
      });
  }).listen(0, '127.0.0.1');
  // With port 0 the system picks a free port, which is known only once the server listens.
  await new Promise((ready) => server.once('listening', ready));
  const { port } = server.address() as { port: number };
  await expect(reader.test({ ...encrypted.account, imap_port: port })).rejects.toThrow();
  expect(heard.join()).not.toMatch(/LOGIN|AUTHENTICATE/);
  server.close();
});

test('a broken or silent connection ends the sync, and so does cancelling it', async () => {
  // Sits between the reader and the mail server and can cut the connection or let it fall silent.
  const wire = await openWire([mail.ports.imaps]);
  const { deliver, sync } = mailbox({ imap_port: wire.ports[0] });
  deliver(letter());
  let cancel = () => {};
  const onCancel = (action: () => void) => {
    cancel = action;
  };
  // `check` is called during the sync, so replacing `act` makes the trouble start in the middle of
  // it.
  let act = () => wire.cut();
  const check = () => act();
  await expect(sync({ check })).rejects.toThrow();
  // A silent connection reports no error. `setImmediate` delays the cancelling until `check` has
  // returned and the reader can be waiting for an answer; that wait has to end.
  act = () => {
    wire.hush();
    setImmediate(cancel);
  };
  await expect(sync({ check, onCancel })).rejects.toThrow();
  act = () => {};
  // The letter is still returned, so the two failed attempts did not move the position past it.
  expect(await sync({ check })).toMatchObject([READ]);
  await wire.close();
});

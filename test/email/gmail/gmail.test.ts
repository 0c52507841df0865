/*
 * Drives the Gmail connector against a local double of Google's servers: connecting an account,
 * renewing tokens, reading the inbox and sending. Each test gets its own double and its own
 * temporary store, so it may revoke tokens or change addresses without affecting the next one.
 * `connected` runs the real connect flow and saves the tokens in the store, where the connector
 * looks them up by account id. `reading` supplies the sync context and carries the state from one
 * sync to the next. Faults are set per request path through `google.trouble`; when it returns
 * undefined, the request is answered normally.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createGmail, type GmailTokenSet } from '../../../src/email/gmail/gmail.ts';
import type { GmailState } from '../../../src/email/gmail/sync.ts';
import type { InboundMessage } from '../../../src/email/inbox/message.ts';
import type { InboxSyncContext } from '../../../src/email/inbox/reader.ts';
import { isMailboxFault } from '../../../src/email/sending/mailbox-check.ts';
import { smtpTrouble } from '../../../src/email/sending/problems.ts';
import type { EmailStore } from '../../../src/email/store/store.ts';
import { type GoogleDouble, startGoogle } from '../../doubles/google/google.ts';
import { freePort } from '../../doubles/port.ts';
import { answerTo, bounce, letter } from '../inbox/letters.ts';
import { indexSent } from '../inbox/sent-index.ts';
import { MAILBOX, temporaryEmails } from '../store/temporary.ts';

/**
 * Both variables are needed: the first test passes the client id alone and expects the connection
 * to stay unavailable.
 */
const ENV = { TARVO_GMAIL_CLIENT_ID: 'tarvo', TARVO_GMAIL_PUBLIC_READY: '1' };
const OURS = '<m1@shop.example>';

let google: GoogleDouble;
let store: EmailStore;
beforeEach(async () => {
  google = await startGoogle();
  store = temporaryEmails();
});
afterEach(() => google.close());

/**
 * Base64 can be undone by `open`, so tests can write the secret column themselves and read back
 * what the connector stored.
 */
const seal = (text: unknown) => Buffer.from(String(text)).toString('base64');
const open = (sealed: unknown) => Buffer.from(String(sealed), 'base64').toString();

/** The user grants access at once. `browse` gets the address of Google's page first. */
function client({ browse = async (_: string) => {}, env = ENV as NodeJS.ProcessEnv } = {}) {
  // The double's own address object is passed, not a copy. One test changes `google.addresses.api`
  // after the client exists and relies on the client using the new value.
  return createGmail({
    store,
    env,
    google: google.addresses,
    secrets: { encryptSecret: seal, decryptSecret: ({ secret_enc }) => open(secret_enc) },
    async openAddress(address) {
      // Awaited before Google's page is opened, so requests made in `browse` reach the callback
      // while the connector is still waiting for the real answer.
      await browse(address);
      // Plays the browser. `fetch` follows redirects by itself, so this one call can lead from the
      // consent page back to the callback.
      await fetch(address);
      return true;
    },
  });
}

async function connected(more: Partial<GmailTokenSet> = {}) {
  const gmail = client();
  const { tokens } = await gmail.connect();
  const id = store.saveAccount(MAILBOX);
  // `connect` only returns the tokens, so they are saved here. `more` is spread last and wins,
  // which is how a test gets a token that is about to expire.
  store.updateInboxAccount(id, {
    auth_type: 'google',
    inbox_enabled: 1,
    oauth_secret_enc: seal(JSON.stringify({ ...tokens, ...more })),
  });
  return { gmail, account: { id } };
}

test('without credentials for Google, the application does not offer the connection', async () => {
  const reason =
    'Google sign-in is not set up here. Gmail works under "Other mailbox" too, with an app password.';
  const gmail = client({ env: { TARVO_GMAIL_CLIENT_ID: 'tarvo' } });
  // The same sentence is expected from `availability` and from `connect`, so a caller that skips
  // the first check still gets the full explanation.
  expect(gmail.availability()).toEqual({ enabled: false, reason });
  await expect(gmail.connect()).rejects.toThrow(reason);
  expect(client().availability()).toEqual({ enabled: true, reason: null });
});

test('only the answer to the request that was sent connects a mailbox, and only once', async () => {
  // Mixed case on purpose: the address is expected in lower case below.
  google.email = 'Ada@Shop.example';
  const statuses: unknown[] = [];
  const browse = async (address: string) => {
    const asked = new URL(address).searchParams;
    const back = asked.get('redirect_uri') ?? '';
    expect(back).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/gmail-callback$/);
    // Each request is wrong in one way: no state, a state that was not issued, and the right state
    // on another path. The POST below has the right path and state but the wrong method.
    const others = [
      `${back}?code=stolen`,
      `${back}?code=stolen&state=${'0'.repeat(64)}`,
      `${back.replace('gmail-callback', 'else')}?code=x&state=${asked.get('state')}`,
    ];
    for (const url of others) {
      const answer = await fetch(url);
      statuses.push([answer.status, await answer.text()]);
    }
    const posted = await fetch(`${back}?code=x&state=${asked.get('state')}`, { method: 'POST' });
    statuses.push([posted.status, await posted.text()]);
  };
  const { email, tokens } = await client({ browse }).connect();
  // All four get the same answer, which does not tell which part was wrong. None of them ends the
  // waiting either, because `connect` still succeeds afterwards.
  expect(statuses).toEqual(Array(4).fill([400, 'Invalid connection request.']));
  expect(email).toBe('ada@shop.example');
  // The bound is 100 seconds less than an hour (3,600,000 ms), which leaves room for a slow run.
  expect(tokens.expires_at).toBeGreaterThan(Date.now() + 3_500_000);
});

test.each([
  [null, 'Google connection was cancelled or denied.'],
  [
    'https://www.googleapis.com/auth/gmail.readonly',
    'Google must grant both inbox reading and sending permissions. Reconnect and allow both.',
  ],
])('a user who grants only %s is told what is missing', async (grants, text) => {
  // With null the double grants nothing. The other case grants reading without sending, and
  // `connect` must reject instead of returning tokens that cover half of the work.
  google.grants = grants;
  await expect(client().connect()).rejects.toThrow(text);
});

test('a token is renewed shortly before it expires, once for all waiting requests', async () => {
  // The mock returns undefined, so it counts the requests to `/token` without disturbing them. The
  // exchange of the code during `connect` counts as well.
  const renewals = vi.fn();
  google.trouble = (path) => (path === '/token' ? renewals() : undefined);
  // 90 seconds left is enough to use the token as it is, while the 30 seconds further down lead to
  // a renewal. The limit lies between the two.
  const fresh = await connected({ expires_at: Date.now() + 90_000 });
  await fresh.gmail.profile(fresh.account);
  expect(renewals).toHaveBeenCalledTimes(1); // from the connection itself
  const stale = await connected({ expires_at: Date.now() + 30_000 });
  await Promise.all([1, 2, 3].map(() => stale.gmail.profile(stale.account)));
  // One from each of the two connections, plus a single renewal shared by the three parallel
  // calls. Without sharing it would be five.
  expect(renewals).toHaveBeenCalledTimes(3);
  const kept = JSON.parse(open(store.getAccount(stale.account.id)?.oauth_secret_enc));
  // The refresh token has to survive the renewal, or the next renewal would have nothing to
  // present.
  expect(kept).toMatchObject({ refresh_token: expect.any(String), scope: google.grants });
  expect(kept.expires_at).toBeGreaterThan(Date.now() + 3_500_000);
});

test('a refused token is renewed once; without permission the user must connect again', async () => {
  const { gmail, account } = await connected();
  // Invalidates only the access token, so the connector can recover with a new one. With `true`,
  // as used below, the renewal is refused too.
  google.revoke();
  expect(await gmail.profile(account)).toMatchObject({ emailAddress: 'ada@shop.example' });
  google.revoke(true);
  const refusal = { message: 'Reconnect Google to restore inbox access.', reconnect: true };
  await expect(gmail.profile(account)).rejects.toMatchObject(refusal);
  // A missing secret gives the same refusal as a withdrawn permission, so callers handle both
  // through `reconnect`.
  store.updateInboxAccount(account.id, { oauth_secret_enc: null });
  await expect(gmail.profile(account)).rejects.toMatchObject(refusal);
});

test('a mailbox that is disconnected while its token is renewed stays disconnected', async () => {
  const { gmail, account } = await connected({ expires_at: 0 });
  // The token has expired, so the first request is the renewal. The secret is removed while that
  // request is under way, and the new tokens must not be written over the null.
  google.trouble = () => {
    store.updateInboxAccount(account.id, { oauth_secret_enc: null });
    return undefined;
  };
  await expect(gmail.profile(account)).rejects.toThrow('Inbox connection changed. Try again.');
  expect(store.getAccount(account.id)?.oauth_secret_enc).toBeNull();
});

function reading() {
  let state: Partial<GmailState> = {};
  const found: InboundMessage[] = [];
  const context: InboxSyncContext<GmailState> = {
    // A getter, because `commit` assigns a new object. A plain property would keep showing the
    // empty state from the start.
    get state() {
      return state;
    },
    since: new Date().toISOString(),
    sent: () =>
      indexSent([
        {
          id: 'm1',
          campaign_id: 'c',
          prospect_id: 'p',
          email: 'bob@cafe.example',
          subject: 'Pots',
          message_id_header: OURS,
          sent_at: null,
          created_at: '',
        },
      ]),
    check() {},
    onCancel() {},
    commit(messages, reached) {
      found.push(...messages);
      state = { ...reached };
    },
  };
  // `splice(0)` empties the list, so each call returns only what was committed since the call
  // before.
  return { context, taken: () => found.splice(0).map(({ from, text }) => `${from}: ${text.trim()}`) };
}

test('answers are read once, whatever arrives or is deleted meanwhile', async () => {
  const { gmail, account } = await connected();
  const { context, taken } = reading();
  for (let i = 0; i < 4; i++) google.receive(letter({ from: 'news@other.example' }));
  // Mail in spam and trash is expected in the result, mail labelled as sent is not.
  google.receive(letter({ body: 'first' }), ['SPAM']);
  google.receive(letter({ body: 'thrown away' }), ['TRASH']);
  google.receive(letter({ body: 'no' }), ['SENT']);
  const gone = google.receive(letter({ body: 'gone' }));
  let isListed = false;
  google.trouble = (path) => {
    // The mail disappears after it was listed and before its content is requested. The sync has to
    // pass over it instead of failing.
    if (path === `messages/${gone}`) google.remove(gone);
    // The flag limits this to the first list request. Otherwise each further list request would
    // deliver another mail.
    if (path === 'messages' && !isListed) {
      isListed = true;
      google.receive(answerTo(OURS, { from: 'carl@cafe.example', body: 'late' }));
    }
    return undefined;
  };
  await gmail.sync(account, context);
  // The late mail is reported twice, in the list and in the history. The store handles it only once.
  expect(new Set(taken())).toEqual(
    new Set(['bob@cafe.example: first', 'bob@cafe.example: thrown away', 'carl@cafe.example: late']),
  );
  await gmail.sync(account, context);
  expect(taken()).toEqual([]);

  google.receive(letter({ body: 'second' }));
  // The stored position in the history becomes useless, so the sync has to list the mailbox again.
  // Older mails may then come back, hence `toContain` below.
  google.forgetHistory();
  google.requests.length = 0;
  await gmail.sync(account, context);
  expect(taken()).toContain('bob@cafe.example: second');
  // One request with the forgotten position and one more after the new listing.
  expect(google.requests.filter((request) => request.startsWith('GET history'))).toHaveLength(2);

  // Now the history fails every time. The sync must give up with an error instead of listing the
  // mailbox over and over.
  google.trouble = (path) => (path === 'history' ? { status: 404 } : undefined);
  await expect(gmail.sync(account, context)).rejects.toThrow('Google request failed (404). Try again.');
});

test('mails are read in the same way as with IMAP', async () => {
  const { gmail, account } = await connected();
  const { context } = reading();
  const read: InboundMessage[] = [];
  context.commit = (messages) => void read.push(...messages);
  google.receive(bounce({ messageId: OURS, to: 'bob@cafe.example' }));
  google.receive(
    letter({
      headers: { 'Content-Type': 'text/html', 'List-Unsubscribe': '<mailto:out@cafe.example>' },
      body: '<p>Yes</p><blockquote type="cite">stop</blockquote>',
    }),
  );
  // One million characters. The text is dropped and the mail is marked as automatic, so the
  // repeated "stop" cannot be taken for a wish of the sender.
  google.receive(letter({ body: 'stop '.repeat(200_000) }));
  await gmail.sync(account, context);
  const [report, html, long] = read;
  expect(report).toMatchObject({
    isReport: true,
    dsn: [{ recipient: 'bob@cafe.example', status: '5.1.1', action: 'failed', originalMessageId: OURS }],
  });
  expect(html.text.trim()).toBe('Yes');
  expect(html.listUnsubscribe).toBe('<mailto:out@cafe.example>');
  expect(long).toMatchObject({ text: '', autoSubmitted: 'auto-generated' });
});

/**
 * The cup is not ASCII and takes three bytes in UTF-8, so a wrong encoding on the way would show
 * in `raw`.
 */
const MAIL = Buffer.from('Subject: Coffee\r\n\r\nHello ☕');

test('an e-mail is added to its thread, unless it is stopped at the last moment', async () => {
  const { gmail, account } = await connected();
  const delivery = await gmail.send(account, MAIL, { gmailThreadId: 't1' }, () => {});
  expect(delivery).toMatchObject({ id: expect.any(String), threadId: 't1' });
  expect(google.sent).toMatchObject([{ raw: String(MAIL), threadId: 't1' }]);

  // Makes Google refuse the first attempt, so the connector renews the token and wants to repeat
  // the request. The third check comes just before that repetition.
  google.revoke();
  let checks = 0;
  const recheck = () => {
    // Called when the mail is ready, before the request, and before it is repeated with a new token.
    if (++checks === 3) throw new Error('Recipient replied.');
  };
  await expect(gmail.send(account, MAIL, {}, recheck)).rejects.toThrow('Recipient replied.');
  // Still only the e-mail from the first half of the test.
  expect(google.sent).toHaveLength(1);
});

test.each([
  ['a broken connection', 'cut', { uncertain: true }],
  ['an answer without an id', { status: 200 }, { uncertain: true }],
  [
    'an error at Google',
    { status: 503 },
    { uncertain: true, message: 'Google request failed (503). Try again.' },
  ],
  ['a refusal', { status: 400 }, { uncertain: false }],
] as const)('after %s it is known whether an e-mail may have been sent', async (_, trouble, expected) => {
  // In the first three cases the request may have been carried out before things went wrong, so
  // repeating it could send the e-mail twice. A 400 is a clear refusal: nothing was sent.
  const { gmail, account } = await connected();
  google.trouble = (path) => (path === 'messages/send' ? trouble : undefined);
  await expect(gmail.send(account, MAIL, {}, () => {})).rejects.toMatchObject(expected);
});

test('if an open connection times out, the e-mail may have been sent', async () => {
  const { gmail, account } = await connected();
  // Has the shape of a failure in Node's `fetch`: a TypeError whose cause is the system error. The
  // syscall `read` tells that the connection was already open.
  const cause = Object.assign(new Error('read ETIMEDOUT'), { code: 'ETIMEDOUT', syscall: 'read' });
  // Set up after `connected`, whose own requests use `fetch` too. The token is still valid, so the
  // single rejected call is the one that sends.
  const lost = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('fetch failed', { cause }));
  onTestFinished(() => lost.mockRestore());
  const failure = await gmail.send(account, MAIL, {}, () => {}).catch((error) => error);
  expect(failure).toMatchObject({ uncertain: true });
  expect(isMailboxFault(failure)).toBe(false);
});

test('if there was no connection, nothing was sent, and all other e-mails would fail too', async () => {
  const { gmail, account } = await connected();
  // Nothing listens on this port, so the connection is refused before any data leaves.
  google.addresses.api = `http://127.0.0.1:${await freePort()}/`;
  const failure = await gmail.send(account, MAIL, {}, () => {}).catch((error) => error);
  expect(failure).toMatchObject({ uncertain: false });
  expect(isMailboxFault(failure)).toBe(true);
  expect(smtpTrouble(failure).error).toMatch(/^Google could not be reached/);
});

test.each([
  ['sends no new token because the connection breaks', '/token', 'cut'],
  ['sends no new token because of an error', '/token', { status: 503 }],
  ['reports too many requests', 'messages/send', { status: 429 }],
  ['lets the mailbox send no more today', 'messages/send', { status: 403 }],
] as const)('a planned e-mail waits while Google %s', async (_, where, trouble) => {
  // The expired token forces a renewal before sending. So trouble at `/token` strikes before the
  // e-mail is handed over, and trouble at `messages/send` after a successful renewal.
  const { gmail, account } = await connected({ expires_at: 0 });
  google.trouble = (path) => (path === where ? trouble : undefined);
  const failure = await gmail.send(account, MAIL, {}, () => {}).catch((error) => error);
  // `catch` passes on the result if sending works, so this line fails when no error was thrown.
  expect(failure).toBeInstanceOf(Error);
  // The fault lies with the mailbox and not with this recipient. Compare the 503 for
  // `messages/send` above, where the e-mail itself is in doubt.
  expect(isMailboxFault(failure)).toBe(true);
});

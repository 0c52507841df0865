/*
 * Sends outreach e-mail from two kinds of mailbox, one with its own servers and one at Google, and
 * checks what the recipient gets, what an answer changes, and where secrets end up. `start` fills
 * the stores on disk before the application runs, so both tests begin with a draft to Bob and a
 * follow-up to it. The first test works mostly through the page, the second through `ask`. Both
 * end by searching the output and the stored data for the password or the tokens.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openEmailStore } from '../../src/email/store/store.ts';
import type { Agent, EmailQueueItem } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { startGoogle } from '../doubles/google/google.ts';
import { startKeyring } from '../doubles/keyring.ts';
import { startMailServer } from '../doubles/mail/mail.ts';
import { answerTo } from '../email/inbox/letters.ts';
import { filesWith, startApplication, TIMEOUT, temporaryUserData } from './application.ts';
import { PACE } from './logged-in.ts';

const AGENT: Agent = { id: 'shop', personaName: 'Shop', platform: 'email-outreach' };
const SHOP = 'ada@shop.example';
const BOB = 'bob@cafe.example';
/**
 * A file URL, because `--import` takes a module specifier and not a plain path on every platform.
 */
const HERE = pathToFileURL(`${import.meta.dirname}/../doubles/google/here.ts`);

async function start(env: Record<string, string>) {
  const keyring = await startKeyring();
  onTestFinished(() => keyring.close());
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  // Stands in for encryption: `String` hands a text back unchanged, and `available: false` says
  // that nothing can be sealed.
  const secrets = { available: false, seal: String, open: String };
  createStore({ userDataDir, secrets }).saveAgents([AGENT]);
  const db = openEmailStore(userDataDir);
  const campaignId = db.createCampaign({ agentId: AGENT.id, name: 'Cafés' });
  const prospectId = db.upsertProspect({ email: BOB, name: 'Bob' });
  // `more` is spread last, so it can replace a default: the follow-up brings its own `bodyText`
  // but keeps the subject.
  const draft = (more: object) =>
    db.insertDraft({
      campaignId,
      agentId: AGENT.id,
      prospectId,
      subject: 'Coffee',
      bodyText: 'Hello Bob',
      ...more,
    });
  const first = draft({});
  // `parentMessageId` ties the follow-up to the first e-mail, which is what lets an answer to the
  // first one stop it.
  const followUp = draft({ sequenceStep: 1, parentMessageId: first, bodyText: 'Hello again' });
  // Closed before the application starts, so that the test holds no connection to a database that
  // the application is about to use.
  db.close();
  const app = await startApplication({ userDataDir, env: { ...keyring.env, ...env } });
  await app.signIn();
  return { app, userDataDir, first, followUp };
}

const MAILBOX = { fromName: 'Ada', fromEmail: SHOP, physicalAddress: '1 Main Street, Springfield' };

test("a draft is sent from a new mailbox with the user's changes, and once it is answered, its follow-up is not sent", async () => {
  const mail = await startMailServer();
  onTestFinished(() => mail.close());
  const { app, userDataDir, first, followUp } = await start({
    NODE_OPTIONS: `--import=${PACE}`,
    NODE_EXTRA_CA_CERTS: mail.certificateFile,
  });
  const { page } = app;
  const click = (selector: string) => page.locator(selector).click();
  const shows = (selector: string, text: string) => page.locator(`${selector} ::-p-text(${text})`).wait();

  await click('nav ::-p-text(Outreach)');
  await click('button::-p-text(Sending accounts)');
  await click('button::-p-text(Other mailbox)');
  await click('label::-p-text(Enable reply protection)');
  const servers = {
    smtpHost: mail.host,
    smtpPort: String(mail.ports.smtps),
    imapHost: mail.host,
    imapPort: String(mail.ports.imaps),
  };
  // The keys double as the ends of the field ids: `smtpHost` fills `#mailbox-smtpHost`. Ports are
  // strings, because `fill` types text.
  for (const [name, value] of Object.entries({ ...MAILBOX, ...servers, password: mail.password })) {
    await page.locator(`#mailbox-${name}`).fill(value);
  }
  await click('#email-account-modal footer ::-p-text(Test sending connection)');
  await shows('#email-account-modal footer', '✓ Sending connection works.');
  await click('#email-account-modal footer ::-p-text(Add account)');
  await shows('.mailbox-row', 'Verified');
  await click('#email-account-modal .modal-close-btn');

  await click('.campaign-card ::-p-text(Cafés)');
  await click('[role=tab]::-p-text(Review queue)');
  const row = `.mail-row[data-key="${first}"]`;
  await click(`${row} .address`);
  await page.locator(`${row} textarea`).fill('Hello Bob, how is the coffee?');
  await click(`${row} button::-p-text(Approve)`);
  await shows(row, 'Ready to send');
  // Approval and sending are separate steps; the letter may leave only after the confirmation
  // below.
  expect(await mail.letters(BOB), 'approving sends nothing').toEqual([]);
  await click('button::-p-text(Send 1 approved)');
  await click('.question button::-p-text(Send 1 email)');
  await expect.poll(() => mail.letters(BOB), TIMEOUT).toHaveLength(1);
  const [letter] = await mail.letters(BOB);
  // The message id is made of the draft's id and the domain of the sender, which makes it
  // predictable here and lets an answer refer to it.
  expect(letter).toMatchObject({ subject: 'Coffee', messageId: `<${first}@shop.example>` });
  expect(letter.from?.text).toBe(`"Ada" <${SHOP}>`);
  // The edited text comes first, then name and postal address, then the line on unsubscribing. A
  // dot matches no line break, so that last part has to stand on one line.
  expect(letter.text).toMatch(
    /^Hello Bob, how is the coffee\?\n\nAda\n1 Main Street, Springfield\n.+reply "unsubscribe"/,
  );
  expect(letter.raw).toContain(`List-Unsubscribe: <mailto:${SHOP}?subject=unsubscribe>`);

  // The next e-mail is ready to be sent when the answer arrives. Nobody starts the check: inboxes are checked
  // automatically.
  await app.ask('approveEmail', { agentId: AGENT.id, messageId: followUp });
  // The answer refers to the id of the letter that was really sent, so it can be matched to the
  // first draft.
  mail.deliver(SHOP, answerTo(letter.messageId ?? '', { from: BOB }));
  await page.waitForFunction(
    (row) => !document.querySelector(row),
    TIMEOUT,
    `.mail-row[data-key="${followUp}"]`,
  );
  // The follow-up was approved, so only the answer can hold it back. It must be marked as skipped,
  // be left out when everything is sent, and be refused when it is asked for by itself.
  const { messages } = await app.ask('getEmailQueue', { agentId: AGENT.id });
  expect(messages.find(({ id }: EmailQueueItem) => id === followUp).status).toBe('skipped');
  expect(await app.ask('sendEmailAll', { agentId: AGENT.id })).toEqual({ ok: true, queued: 0 });
  expect(await app.ask('sendEmailNow', { agentId: AGENT.id, messageId: followUp })).toMatchObject({
    ok: false,
  });
  expect(await mail.letters(BOB)).toHaveLength(1);
  expect(app.output()).not.toContain(mail.password);
  // Read as latin1, every byte becomes one character, so a binary file can be searched without
  // decoding errors.
  expect(readFileSync(join(userDataDir, 'email-outreach.db'), 'latin1')).not.toContain(mail.password);
});

test('a mailbox at Google is connected in the browser, and its tokens are stored encrypted', async () => {
  const google = await startGoogle(SHOP);
  onTestFinished(() => google.close());
  const { app, userDataDir, first } = await start({
    NODE_OPTIONS: `--import=${PACE} --import=${HERE}`,
    TARVO_TEST_GOOGLE: new URL(google.addresses.consent).origin,
    TARVO_GMAIL_CLIENT_ID: 'tarvo',
    TARVO_GMAIL_PUBLIC_READY: '1',
  });
  // Counted beforehand, so that the address picked below is one opened by this connection attempt
  // and not an earlier one.
  const before = app.openedAddresses().length;
  // Not awaited yet: it settles only after the consent that the next lines give, and waiting here
  // would block them.
  const connecting = app.ask('connectGoogleEmail', {});
  const asked = await vi.waitUntil(() => app.openedAddresses()[before], TIMEOUT);
  // Plays the part of the browser: the query of the opened address goes to the double's consent
  // page, and `fetch` follows redirects by itself.
  await fetch(`${google.addresses.consent}${new URL(asked).search}`);
  const { connectionId, email } = await connecting;
  expect(email).toBe(SHOP);
  const account = { ...MAILBOX, googleConnectionId: connectionId };
  const saved = await app.ask('saveEmailAccount', { account });
  expect(saved).toMatchObject({ verified: true });

  await app.ask('sendEmailNow', { agentId: AGENT.id, messageId: first });
  await vi.waitUntil(() => google.sent.length > 0, TIMEOUT);
  expect(google.sent[0].raw).toContain('Hello Bob');
  const mailOf = async () => {
    const { messages } = await app.ask('getEmailQueue', { agentId: AGENT.id });
    return messages.find(({ id }: EmailQueueItem) => id === first);
  };
  // The answer is delivered only after the first e-mail counts as sent, so that there is something
  // it can belong to.
  await vi.waitUntil(async () => (await mailOf())?.status === 'sent', TIMEOUT);
  google.receive(answerTo(google.sent[0].messageId, { from: BOB }));
  await app.ask('syncEmailInbox', { accountId: saved.id });
  await vi.waitUntil(async () => (await mailOf())?.replyProtection?.kind === 'replied', TIMEOUT);
  // Ended first, so that the output and the files are complete when they are searched for tokens.
  await app.end();
  for (const token of google.tokens()) {
    expect(app.output()).not.toContain(token);
    expect(filesWith(token, userDataDir)).toEqual([]);
  }
});

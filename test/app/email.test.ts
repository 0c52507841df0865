import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openEmailStore } from '../../src/email/store/store.ts';
import { startGoogle } from '../doubles/google/google.ts';
import { startKeyring } from '../doubles/keyring.ts';
import { startMailServer } from '../doubles/mail/mail.ts';
import { answerTo } from '../email/inbox/letters.ts';
import { PATIENCE, startApplication, temporaryUserData } from './application.ts';
import { PACE } from './logged-in.ts';

const AGENT = { id: 'shop', personaName: 'Shop', platform: 'email-outreach' };
const SHOP = 'ada@shop.example';
const BOB = 'bob@cafe.example';
const HERE = pathToFileURL(`${import.meta.dirname}/../doubles/google/here.ts`);

async function start(env: Record<string, string>) {
  const keyring = await startKeyring();
  onTestFinished(() => keyring.close());
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true }, 'agents.json': [AGENT] });
  const db = openEmailStore(userDataDir);
  const campaignId = db.createCampaign({ agentId: AGENT.id, name: 'Cafés' });
  const prospectId = db.upsertProspect({ email: BOB, name: 'Bob' });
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
  const followUp = draft({ sequenceStep: 1, parentMessageId: first, bodyText: 'Hello again' });
  db.close();
  const app = await startApplication({ userDataDir, env: { ...keyring.env, ...env } });
  await app.signIn();
  return { app, userDataDir, first, followUp };
}

const MAILBOX = { fromName: 'Ada', fromEmail: SHOP, physicalAddress: '1 Main Street, Springfield' };

test('an e-mail goes out, its answer comes in, and the follow-up stays', async () => {
  const mail = await startMailServer();
  onTestFinished(() => mail.close());
  const { app, userDataDir, first, followUp } = await start({
    NODE_OPTIONS: `--import=${PACE}`,
    NODE_EXTRA_CA_CERTS: mail.certificateFile,
  });
  const servers = {
    smtpHost: mail.host,
    smtpPort: mail.ports.smtps,
    smtpSecure: true,
    imapHost: mail.host,
    imapPort: mail.ports.imaps,
  };
  const account = { ...MAILBOX, ...servers, username: SHOP, inboxEnabled: true };
  expect(await app.ask('saveEmailAccount', { account, password: mail.password })).toMatchObject({
    verified: true,
  });

  expect(await app.ask('sendEmailNow', { agentId: AGENT.id, messageId: first })).toEqual({ ok: true });
  await expect.poll(() => mail.letters(BOB), PATIENCE).toHaveLength(1);
  const [letter] = await mail.letters(BOB);
  mail.deliver(SHOP, answerTo(letter.messageId ?? '', { from: BOB }));
  // Nobody asks for it: inboxes are read by themselves.
  const db = openEmailStore(userDataDir, { readOnly: true });
  onTestFinished(db.close);
  await expect.poll(() => db.getMessage(followUp)?.status, PATIENCE).toBe('skipped');
  expect(await app.ask('sendEmailNow', { agentId: AGENT.id, messageId: followUp })).toMatchObject({
    ok: false,
  });
  expect(await mail.letters(BOB)).toHaveLength(1);
  expect(app.output()).not.toContain(mail.password);
});

test('a mailbox at Google is connected in the browser, and its tokens lie nowhere in the clear', async () => {
  const google = await startGoogle(SHOP);
  onTestFinished(() => google.close());
  const { app, userDataDir, first } = await start({
    NODE_OPTIONS: `--import=${PACE} --import=${HERE}`,
    TARVO_TEST_GOOGLE: new URL(google.addresses.consent).origin,
    TARVO_GMAIL_CLIENT_ID: 'tarvo',
    TARVO_GMAIL_PUBLIC_READY: '1',
  });
  const before = app.openedAddresses().length;
  const connecting = app.ask('connectGoogleEmail', {});
  const asked = await vi.waitUntil(() => app.openedAddresses()[before], PATIENCE);
  await fetch(`${google.addresses.consent}${new URL(asked).search}`);
  const { connectionId, email } = await connecting;
  expect(email).toBe(SHOP);
  const account = { ...MAILBOX, googleConnectionId: connectionId };
  expect(await app.ask('saveEmailAccount', { account })).toMatchObject({ verified: true });

  await app.ask('sendEmailNow', { agentId: AGENT.id, messageId: first });
  await vi.waitUntil(() => google.sent.length > 0, PATIENCE);
  expect(google.sent[0].raw).toContain('Hello Bob');
  for (const token of google.tokens()) {
    expect(app.output()).not.toContain(token);
    for (const name of readdirSync(userDataDir, { recursive: true, withFileTypes: true })) {
      if (!name.isFile() || name.parentPath.includes('rowser')) continue;
      expect(readFileSync(join(name.parentPath, name.name), 'latin1')).not.toContain(token);
    }
  }
});

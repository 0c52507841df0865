/*
 * Checks that the database file keeps its promises across upgrades, a return to an older
 * application, a kill during writing and damaged pages. Older files come from a helper or are made
 * by dropping columns from a new one. After close(), the next use of a store opens the file again,
 * and several tests rely on this to run the steps that belong to opening. A second store on the
 * same folder stands for a new start of the application, which can mean more than opening again,
 * as with e-mails that were being sent.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { EmailStore } from '../../../src/email/store/store.ts';
import { writeOlderFile } from './older-file.ts';
import { at, campaignIn, MAILBOX, temporaryEmails, temporaryFolder } from './temporary.ts';

test('a file of the first version is upgraded once, and loses nothing', () => {
  const folder = temporaryFolder();
  writeOlderFile(join(folder, 'email-outreach.db'));
  const store = temporaryEmails(folder);
  expect(store.getCampaign('c')).toMatchObject({ source: 'organic', settings: null, launched_at: null });
  expect(store.getAccount('box')).toMatchObject({
    secret_enc: 'sealed',
    unsubscribe_enabled: 1,
    auth_type: 'password',
    inbox_state_json: '{}',
  });
  expect(store.getMessage('m1')).toMatchObject({ account_id: 'box', scheduled_at: null });
  // The older file knows the answer only as an event. The upgrade turns it into a protection and
  // keeps the time of the answer, while Cy, who has not answered, gets none.
  expect(store.replyProtection('bo@pots.example')).toMatchObject({
    kind: 'replied',
    reason: 'Reply previously recorded. Follow-ups stopped.',
    updated_at: '2026-01-03T10:00:00.000Z',
  });
  expect(store.replyProtection('cy@pots.example')).toBeNull();
  // The address is found although its case differs from the stored one.
  expect(store.anyAgentEmailed('CY@pots.example')).toMatchObject({ id: 'm2' });

  // Older tables required a server, a name and a password. This works only if the upgrade has
  // lifted that rule for existing files too.
  const google = store.saveAccount({ ...MAILBOX, smtpHost: null, username: null });
  store.getDb().run('UPDATE email_accounts SET secret_enc = NULL WHERE id = ?', google);
  const draft = { campaignId: 'c', agentId: 'a', subject: 'Pots', bodyText: 'Hello' };
  // References must still be checked after the upgrade, both to people and to mailboxes.
  expect(() => store.insertDraft({ ...draft, prospectId: 'nobody' })).toThrow('FOREIGN KEY');
  expect(() => store.insertDraft({ ...draft, prospectId: 'silent', accountId: 'none' })).toThrow(
    'FOREIGN KEY',
  );

  const names = ({ getDb }: EmailStore) => getDb().all('SELECT type, name FROM sqlite_master ORDER BY name');
  // An upgraded file has to end up with the same tables and indexes as a new one. Only types and
  // names are compared here.
  expect(names(store)).toEqual(names(temporaryEmails()));
  const shape = () => store.getDb().all('SELECT name, sql FROM sqlite_master ORDER BY name');
  const before = shape();
  store.close();
  // Reading the shape opens the file again. Nothing may change then, as the upgrade has already
  // been done.
  expect(shape()).toEqual(before);
  expect(store.listAccounts().map(({ id }) => id)).toEqual(['box', google]);
});

test('a new file accepts a mailbox without server and password', () => {
  const store = temporaryEmails();
  const id = store.saveAccount(MAILBOX);
  store.getDb().run('UPDATE email_accounts SET smtp_host = NULL, username = NULL, secret_enc = NULL');
  expect(store.getAccount(id)).toMatchObject({ smtp_host: null, secret_enc: null });
});

test('times that an earlier version gave to a whole list may still be changed, single ones not', () => {
  const folder = temporaryFolder();
  const earlier = temporaryEmails(folder);
  const { draft } = campaignIn(earlier);
  const [nine, ten] = ['2099-01-05T09:00:00.000Z', '2099-01-05T10:00:00.000Z'];
  // Three e-mails share nine o'clock and one has ten o'clock for itself.
  const ids = [nine, nine, ten, nine].map((time, index) => {
    const { id } = draft(`bo${index}@pots.example`);
    earlier.setSchedule(id, time);
    return id;
  });
  // Without this column the file looks like an older one, and the next opening has to fill it in.
  earlier.getDb().exec('ALTER TABLE messages DROP COLUMN given_at');
  earlier.close();
  const store = temporaryEmails(folder);
  // A time that several e-mails share counts as given to the list and is copied to given_at. The
  // single one at ten counts as chosen by hand and gets null, which protects it from later
  // changes.
  expect(ids.map((id) => store.getMessage(id)?.given_at)).toEqual([nine, nine, null, nine]);
});

// The user can go back to an earlier version, and forward again. By then the file has all columns.
test.each([
  ['an earlier version', true],
  ['an earlier version that was used once more', false],
])('what %s has stopped, or could not confirm, is not sent', (_, isFirstTime) => {
  const folder = temporaryFolder();
  const earlier = temporaryEmails(folder);
  const { draft, send } = campaignIn(earlier);
  const accountId = earlier.saveAccount(MAILBOX);
  const sent = send('cy@pots.example', { accountId });
  const planned = draft('bo@pots.example').id;
  const asked = draft('ed@pots.example').id;
  for (const id of [planned, asked]) earlier.setStatus(id, 'approved');
  // Needs the column asked_at to be set, so that the upgrade has a request to take back.
  if (!isFirstTime) earlier.requestSend(asked, false);
  earlier.setSchedule(planned, '2026-01-01T10:00:00.000Z');
  // An older application marks a stop only by this text, with the status still approved. The
  // upgrade has to recognise it, or both e-mails would leave at the next start.
  for (const id of [planned, asked]) earlier.setStatus(id, 'approved', { error: 'Sending was stopped.' });
  const reason = 'Delivery is uncertain after a timeout. Check Sent mail before retrying.';
  earlier.recordReplyDecision({ email: 'di@pots.example', campaignId: 'one', kind: 'held', reason });
  // In the first case the columns are missing, which shows that an upgrade is due. In the second
  // they are all there, so the text of the rows is the only sign.
  if (isFirstTime) {
    earlier
      .getDb()
      .exec(`ALTER TABLE messages DROP COLUMN stopped_at; ALTER TABLE messages DROP COLUMN sent_from;
      ALTER TABLE email_reply_protection DROP COLUMN in_doubt`);
  }
  earlier.close();

  const store = temporaryEmails(folder);
  expect(store.getMessage(planned)?.stopped_at).toBeTruthy();
  expect(store.getMessage(asked)?.asked_at).toBeNull();
  // Taken from the mailbox of the e-mail, since the older file did not store the address itself.
  expect(store.getMessage(sent.id)?.sent_from).toBe(MAILBOX.fromEmail);
  // The hold was recorded for campaign "one" and applies to another as well: if the e-mail may
  // have arrived, no campaign should write to this person.
  expect(store.holdOn('di@pots.example', 'another')).toMatchObject({ reason });
});

test('answers that an earlier version has recorded since stop the follow-ups', () => {
  const store = temporaryEmails();
  const { send } = campaignIn(store);
  const people = ['bo@pots.example', 'cy@pots.example'];
  const [first, second] = people.map((email) => send(email));
  // Writes the bare event as an older application does, without the protection that
  // recordReplyDecision would add.
  const record = ({ id, prospectId }: { id: string; prospectId: string }) =>
    store
      .getDb()
      .run(
        `INSERT INTO events (id, message_id, prospect_id, type) VALUES (?, ?, ?, 'replied')`,
        `reply-${id}`,
        id,
        prospectId,
      );
  const protectedPeople = () => people.filter((email) => store.replyProtection(email)?.kind === 'replied');
  record(first);
  store.close();
  expect(protectedPeople()).toEqual([people[0]]);
  // The second round shows that events are taken over at each opening, not only during the first
  // upgrade.
  record(second);
  store.close();
  expect(protectedPeople()).toEqual(people);
});

test('businesses on Google Maps that an earlier version took for ones without a web site are looked at again', () => {
  const folder = temporaryFolder();
  const store = temporaryEmails(folder);
  const keys = ['gmaps:kestrel', 'gmaps:formwerk', 'domain:pots.example'];
  const outcomes = () => keys.map((key) => store.wasEvaluated('a', key));
  for (const key of keys) store.markEvaluated('a', key, key === 'gmaps:formwerk' ? 'low_score' : 'no_domain');
  store.close();
  // Opening alone changes nothing, because these rows were written by the present store.
  expect(outcomes()).toEqual(['no_domain', 'low_score', 'no_domain']);
  // Marks all three rows as results of the older search.
  store.getDb().exec(`UPDATE evaluated SET any_language = 0`);
  store.close();
  // Only a row with both a gmaps key and the outcome no_domain is forgotten. The second has
  // another outcome and the third another kind of key, so both stay.
  expect(outcomes()).toEqual([null, 'low_score', 'no_domain']);
});

test('an e-mail that was being sent when the application ended is not sent again automatically', () => {
  const folder = temporaryFolder();
  const ended = temporaryEmails(folder);
  const { campaignId, draft } = campaignIn(ended);
  const { id, prospectId } = draft('bo@pots.example');
  ended.setStatus(id, 'sending');
  // The file may be opened again while an e-mail is being sent.
  ended.close();
  expect(ended.getMessage(id)?.status).toBe('sending');

  // A new store means that the earlier process has ended and nobody is still sending. Whether the
  // e-mail arrived is unknown, so it becomes failed, with a hold that has no end date.
  const store = temporaryEmails(folder);
  const reason = 'Delivery is uncertain after a timeout. Check Sent mail before retrying.';
  expect(store.getMessage(id)).toMatchObject({ status: 'failed', error: reason });
  expect(store.replyProtection('bo@pots.example', campaignId)).toMatchObject({
    kind: 'held',
    reason,
    until_at: null,
    message_id: id,
  });
  // Passes if nothing is thrown: the failed e-mail must not prevent a new draft to the same person
  // in the same campaign.
  campaignIn(store).draft(null, { campaignId, prospectId });
});

test('after a kill at any moment, campaigns have all their steps, and lists all their rows', async () => {
  const folder = temporaryFolder();
  // All three writers use the same file, so each one also starts from what the kill before it left
  // behind.
  for (let kill = 0; kill < 3; kill++) {
    const script = join(import.meta.dirname, 'dying-writer.ts');
    const writer = spawn(process.execPath, [script, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
    // Ends the writer even if the test stops early, since its loop has no end.
    onTestFinished(() => void writer.kill('SIGKILL'));
    let finished = 0;
    writer.stdout.on('data', (lines) => {
      // One chunk can hold several lines, and the last one counts: "11\n12\n" gives 12.
      finished = Number(String(lines).trim().split('\n').at(-1));
      if (finished > 10) writer.kill('SIGKILL');
    });
    // 'close' comes after the output has ended, so `finished` no longer changes.
    await once(writer, 'close');

    const store = temporaryEmails(folder);
    expect(store.getDb().get('PRAGMA integrity_check')).toMatchObject({ integrity_check: 'ok' });
    const campaigns = store.campaignOverview(`run${writer.pid}`);
    // There can be more campaigns than reported, because the kill may come after a write and
    // before its number is printed.
    expect(campaigns.length).toBeGreaterThanOrEqual(finished);
    expect(new Set(campaigns.map(({ steps }) => steps.length))).toEqual(new Set([3]));
    for (const { id } of campaigns) expect(store.listRowFunnel(id).total).toBe(120);
    const rows = store.getDb().get('SELECT count(*) n FROM list_rows WHERE deleted_at IS NULL');
    // Counts over all writers so far. Rows without a campaign, or a list cut short, would break
    // the product.
    expect(rows).toEqual({
      n: 120 * store.getDb().all('SELECT 1 FROM campaigns WHERE deleted_at IS NULL').length,
    });
    // Every answer that was stored as read has also stopped the follow-ups.
    const [read] = store.getDb().all<{ n: number }>('SELECT count(*) n FROM inbox_events');
    const [stopped] = store
      .getDb()
      .all<{ n: number }>(`SELECT count(*) n FROM email_reply_protection WHERE kind = 'replied'`);
    // The answer and its protection have to be stored together. If a kill could separate them, an
    // answer would count as read and the follow-ups would still go out.
    expect(read.n).toBe(stopped.n);
    store.close();
  }
});

test('people in the readable part of a damaged file are still protected', () => {
  const told = vi.spyOn(process, 'emitWarning').mockReturnValue();
  const folder = temporaryFolder();
  at('2026-03-01T10:00:00.000Z');
  const store = temporaryEmails(folder);
  const { send } = campaignIn(store);
  store.getDb().transaction(() => {
    // 300 e-mails with 650 characters of text each fill far more than one page, so most of the
    // file stays readable after the damage. One transaction saves 300 separate writes to the disk.
    for (let i = 0; i < 300; i++) send(`p${i}@pots.example`, { bodyText: 'Hello there. '.repeat(50) });
  });
  store.addSuppression({ email: 'no@pots.example', reason: 'unsubscribed' });
  // The first pages of the file are damaged, so people are missing and e-mails refer to nobody.
  const { rootpage } = store
    .getDb()
    .get<{ rootpage: number }>(
      `SELECT rootpage FROM sqlite_master WHERE type = 'table' AND name = 'campaigns'`,
    ) ?? { rootpage: 0 };
  store.close();
  const file = join(folder, 'email-outreach.db');
  const bytes = readFileSync(file);
  // SQLite counts pages from 1, so with 4096 bytes each page 5 covers the bytes from 16384 up to
  // 20480. Overwriting the root page makes the whole table of campaigns unreachable.
  writeFileSync(file, bytes.fill('?', (rootpage - 1) * 4096, rootpage * 4096));

  // The first use after the damage opens the file again. The campaigns are lost, but the list of
  // those who want no e-mail and the sent e-mails have to be rescued.
  expect(store.listCampaigns('a')).toEqual([]);
  expect(store.isSuppressed('no@pots.example')).toMatchObject({ reason: 'unsubscribed' });
  expect(store.anyAgentEmailed('p299@pots.example')).toMatchObject({ subject: 'Pots' });
  // Several reads came after the damage, and the user is warned once, not at each of them.
  expect(told).toHaveBeenCalledOnce();
});

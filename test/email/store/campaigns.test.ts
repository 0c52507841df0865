/*
 * Checks what the e-mail store does with campaigns, their drafts and their mailboxes: which
 * defaults a new record gets, what a change leaves alone and what remains after a deletion. Each
 * test fills a temporary store of its own, mostly through the helpers of campaignIn, and reads the
 * result back through the store. One test also closes it and searches the bytes of the file, since
 * deleted text could still be there. Where a result depends on the time, `at` sets the clock
 * before the call.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { CampaignSettings } from '../../../src/shared/shared.ts';
import { at, campaignIn, MAILBOX, temporaryEmails, temporaryFolder } from './temporary.ts';

test('a campaign begins with the default sequence unless it gets another one', () => {
  const store = temporaryEmails();
  const steps = (id: string) => store.getCampaign(id)?.steps.map(({ wait_days }) => wait_days);
  // An empty list of steps counts as none, so the default sequence with waits of 0, 3 and 7 days
  // is used.
  const usual = store.createCampaign({ agentId: 'a', name: 'Potters', steps: [] });
  expect(steps(usual)).toEqual([0, 3, 7]);
  expect(store.getCampaign(usual)).toMatchObject({
    status: 'active',
    source: 'organic',
    allow_recontact: 0,
    recontact_cooldown_days: 90,
    settings: null,
    template: null,
    steps: [{ prompt_hint: 'initial cold email' }, {}, {}],
  });
  const own = [0, 1, 2, 3, 4].map((waitDays) => ({ waitDays }));
  // A cooldown of 0 is a real value. It must not be taken for a missing one and become the default
  // of 90.
  const five = store.createCampaign({ agentId: 'a', name: 'Five', steps: own, recontactCooldownDays: 0 });
  expect(steps(five)).toEqual([0, 1, 2, 3, 4]);
  expect(store.getCampaign(five)?.recontact_cooldown_days).toBe(0);
  // The new list replaces all five steps, and a step without a wait gets 0.
  store.replaceSteps(five, [{}, { waitDays: 9 }]);
  expect(steps(five)).toEqual([0, 9]);

  const wrong = { agentId: 'a', name: 'Wrong', status: 'gone' as 'active' };
  expect(() => store.createCampaign(wrong)).toThrow('CHECK');
  // The database refused the unknown status, and nothing of that campaign may stay behind: only
  // the two from above are listed.
  expect(store.listCampaigns('a')).toHaveLength(2);
});

test('an agent without an active campaign of its own gets one, and keeps it', () => {
  const store = temporaryEmails();
  // Neither of these two counts as the agent's own active campaign: one comes from a file, the
  // other is paused.
  store.createCampaign({ agentId: 'a', name: 'List', source: 'csv' });
  store.createCampaign({ agentId: 'a', name: 'Paused', status: 'paused' });
  const id = store.ensureDefaultCampaign({ agentId: 'a' });
  expect(store.getCampaign(id)).toMatchObject({ name: 'Outreach campaign', goal: '' });
  // The name matters only when a campaign is created. An existing one is returned unchanged.
  expect(store.ensureDefaultCampaign({ agentId: 'a', name: 'Other' })).toBe(id);
  expect(store.activeOrganicCampaigns('a').map((campaign) => campaign.id)).toEqual([id]);
  // These are the campaign from the file and the new one. Unlike the line above, this does not ask
  // for the source.
  expect(store.activeCampaigns()).toHaveLength(2);
});

test('a change replaces only the members that it names', () => {
  const store = temporaryEmails();
  const settings = { offer: 'Pots', emailTone: 'warm' };
  const id = store.createCampaign({ agentId: 'a', name: 'Potters', settings, allowRecontact: true });
  // A null name is treated as not given, because a campaign needs one. Settings are replaced as a
  // whole and not merged, so emailTone is gone afterwards.
  store.updateCampaign(id, { name: null as unknown as string, goal: 'Sell', settings: { offer: 'Kilns' } });
  expect(store.getCampaign(id)).toMatchObject({ name: 'Potters', goal: 'Sell', allow_recontact: 1 });
  expect(store.getCampaign(id)?.settings).toEqual({ offer: 'Kilns' });
  // For settings null is a value and clears them, and false must be stored rather than skipped as
  // missing.
  store.updateCampaign(id, { settings: null, allowRecontact: false });
  expect(store.getCampaign(id)).toMatchObject({ settings: null, allow_recontact: 0 });

  at('2026-03-01T10:00:00.000Z');
  store.updateCampaign(id, { status: 'archived' });
  at('2026-03-02T10:00:00.000Z');
  store.updateCampaign(id, { status: 'active' });
  // Opening the campaign again does not erase the time at which it was first completed.
  expect(store.getCampaign(id)).toMatchObject({ status: 'active', completed_at: '2026-03-01T10:00:00.000Z' });
  // Text that is not valid JSON reads as no settings, so one broken row does not make the campaign
  // unreadable.
  store.getDb().run(`UPDATE campaigns SET settings_json = '{half'`);
  expect(store.getCampaign(id)?.settings).toBeNull();
});

test('a deleted campaign is removed with its list, and its sent e-mails still count', () => {
  const store = temporaryEmails();
  const { campaignId, send } = campaignIn(store);
  send('bo@pots.example');
  store.insertListRows(campaignId, 'a', [{ rowIndex: 0 }]);
  store.deleteCampaign(campaignId);
  expect(store.getCampaign(campaignId)).toBeNull();
  expect([...store.listCampaigns('a'), ...store.campaignOverview('a')]).toEqual([]);
  expect(store.listRowFunnel(campaignId).total).toBe(0);
  // The record of a sent e-mail outlives its campaign. Without it another campaign could write to
  // the same person as if for the first time.
  expect(store.anyAgentEmailed('bo@pots.example')).not.toBeNull();
});

test('of a deleted campaign, mailbox and list, the file keeps only whom nobody may write to again', () => {
  const folder = temporaryFolder();
  const store = temporaryEmails(folder);
  // Text that has to vanish carries the word SECRET, so one search through the file at the end
  // finds whatever was left.
  const mailbox = store.saveAccount({ ...MAILBOX, secretEnc: 'SECRET password' });
  const { campaignId, draft, send } = campaignIn(store, 'SECRET name');
  store.updateCampaign(campaignId, { goal: 'SECRET goal', settings: { offer: 'SECRET offer' } });
  const about = { name: 'SECRET person', research: { note: 'SECRET note' } };
  // Both people get the same data, and only the second one is really sent an e-mail. Afterwards
  // the address of the first must be gone, and that of the second must still be known.
  for (const [email, write] of [
    ['never-reached@a.example', draft] as const,
    ['reached@a.example', send] as const,
  ]) {
    write(email, { prospectId: store.upsertProspect({ ...about, email }), bodyText: 'SECRET text' });
  }
  const listed = { rowIndex: 0, contactName: 'SECRET Bo', signals: 'SECRET signal', raw: { Note: 'SECRET' } };
  store.insertListRows(campaignId, 'a', [{ ...listed, contactEmail: 'never-reached@a.example' }]);
  // A person who is also in another campaign has to survive the deletion of the first one,
  // together with the draft there.
  const other = campaignIn(store, 'Other');
  other.draft('shared@a.example', {
    prospectId: store.upsertProspect({ email: 'shared@a.example', name: 'Cy' }),
  });
  draft('shared@a.example');
  store.upsertProspect({ email: 'shared@a.example', domain: 'a.example' });
  store.cacheSet('words:a.example', 'Pots');
  for (const key of ['words:b.example', 'person::SECRET-bo']) store.cacheSet(key, 'SECRET site');

  store.deleteCampaign(campaignId);
  expect(store.cacheGet('words:a.example', 1)).toBe('Pots');
  store.deleteAccount(mailbox);
  expect(store.anyAgentEmailed('reached@a.example')).not.toBeNull();
  expect(store.listQueue('a')).toMatchObject([{ to: { email: 'shared@a.example', name: 'Bo' } }]);
  // The store is closed first, so that the file is complete when it is read.
  store.close();
  // latin1 turns each byte into one character, so a text search works on the binary file. SQLite
  // can leave the content of deleted rows in unused space, which queries do not show but this
  // search does.
  const left = readFileSync(join(folder, 'email-outreach.db'), 'latin1');
  expect(left.match(/SECRET.{0,20}|never-reached/g)).toBeNull();
});

test('drafts of a deleted campaign do not count towards limits, and do not block other campaigns', () => {
  const store = temporaryEmails();
  const { campaignId, draft } = campaignIn(store);
  draft('bo@pots.example');
  store.setSchedule(draft('cy@pots.example').id, '2099-03-01T10:00:00.000Z');
  const { id: messageId } = draft('di@pots.example');
  // The three drafts now stand for the three cases: one waits for review, one is scheduled and one
  // has failed.
  store.setStatus(messageId, 'failed');
  const hold = { kind: 'held', reason: 'Look first', campaignId, messageId } as const;
  // The hold refers to the failed message, whose delivery is not certain. That is why Di stays
  // blocked after the campaign is gone, while Bo and Cy are free for others.
  store.recordReplyDecision({ email: 'di@pots.example', ...hold });
  store.deleteCampaign(campaignId);
  expect(store.funnel('a')).toMatchObject({ pending: 0, approved: 0, failed: 1 });
  expect(store.listQueue('a')).toMatchObject([{ id: messageId }]);
  const open = ['bo', 'cy', 'di'].filter((name) => store.isDraftedTo(`${name}@pots.example`));
  expect(open, 'it may have got the e-mail').toEqual(['di']);
});

test('the overview counts people once, and e-mails by their state', () => {
  const store = temporaryEmails();
  const paused = store.createCampaign({ agentId: 'a', name: 'Paused', status: 'paused' });
  const { campaignId, draft, send } = campaignIn(store);
  const { prospectId } = send('bo@pots.example');
  // Links the same person a second time, which must not raise the number of people.
  store.linkCampaignProspect(campaignId, prospectId, 'drafted');
  draft('bo@pots.example', { sequenceStep: 1 });
  // The later day is stored first, so next_activity is right only if the earliest time is chosen
  // and not the first row.
  for (const day of ['03', '02']) {
    store.setSchedule(draft(`p${day}@pots.example`).id, `2026-03-${day}T10:00:00.000Z`);
  }
  const unreachable = store.upsertProspect({ company: 'Pots', research: { phone: 1 } });
  store.linkCampaignProspect(campaignId, unreachable);
  store.linkCampaignProspect(campaignId, unreachable, 'no_email');
  const refused = draft('cy@pots.example');
  store.setStatus(refused.id, 'failed');
  // The two that await review are the follow-up to Bo and the failed e-mail to Cy. Archiving below
  // takes away the failed one, which leaves 1.
  expect(store.campaignOverview('a')).toMatchObject([
    { sent: 1, failed: 1, awaiting_review: 2 },
    { failed: 0 },
  ]);
  store.archiveResolved();
  // The five researched are people: Bo, p03, p02, Cy and the one without an address. The five
  // drafted are e-mails: two to Bo and one each to p03, p02 and Cy, whose archived one still
  // counts.
  expect(store.campaignOverview('a')).toMatchObject([
    {
      id: campaignId,
      researched: 5,
      drafted: 5,
      awaiting_review: 1,
      scheduled: 2,
      sent: 1,
      failed: 0,
      next_activity: '2026-03-02T10:00:00.000Z',
      steps: [{}, {}, {}],
    },
    { id: paused, researched: 0, drafted: 0, awaiting_review: 0, scheduled: 0, next_activity: null },
  ]);
  const look = { campaignId, kind: 'held', reason: 'Automatic reply' } as const;
  store.recordReplyDecision({ ...look, email: 'bo@pots.example' });
  store.recordReplyDecision({ ...look, email: 'p02@pots.example', until: '2100-01-01T00:00:00.000Z' });
  expect(store.campaignOverview('a')[0].held, 'an absence ends by itself').toBe(1);
  // Names no campaign, and still ends the hold in this one: somebody who has answered no longer
  // waits for a look.
  store.recordReplyDecision({ email: 'bo@pots.example', kind: 'replied', reason: 'Answered' });
  expect(store.campaignOverview('a')[0].held).toBe(0);
  const linked = store.listCampaignProspects(campaignId);
  expect(linked[0].email, 'who answered comes first').toBe('bo@pots.example');
  expect(linked.find(({ id }) => id === unreachable)).toMatchObject({
    campaign_status: 'no_email',
    research: { phone: 1 },
    replyProtection: null,
  });
  expect(linked.find(({ id }) => id === prospectId)?.replyProtection).toMatchObject({ reason: 'Answered' });
});

test('when a mailbox is deleted, everything that needs one can be passed to another', () => {
  const store = temporaryEmails();
  const { campaignId, draft } = campaignIn(store);
  const [from, to] = [store.saveAccount(MAILBOX), store.saveAccount(MAILBOX)];
  store.updateCampaign(campaignId, { settings: { emailAccountId: from, offer: 'Pots' } });
  // The mailbox in use is `to`, and `from` occurs only deeper inside. Replacing the id in the
  // whole text would wrongly change that inner one as well.
  const nested = { emailAccountId: to, earlier: { emailAccountId: from } } as Partial<CampaignSettings>;
  const other = store.createCampaign({ agentId: 'a', name: 'Others', settings: nested });
  const failed = draft('bo@pots.example', { accountId: from });
  store.setStatus(failed.id, 'failed');
  const sent = draft('cy@pots.example', { accountId: from });
  store.setStatus(sent.id, 'sent');
  // Both campaigns are listed, since the id also occurs inside the settings of the second. The
  // failed and the sent e-mail do not count as drafts.
  expect(store.accountUsage(from)).toMatchObject({ campaigns: [{ name: 'Potters' }, {}], draftCount: 0 });
  store.reassignAccount(from, to);
  expect(store.getCampaign(campaignId)?.settings).toEqual({ emailAccountId: to, offer: 'Pots' });
  expect(store.getCampaign(other)?.settings).toEqual(nested);
  // The failed e-mail may be tried again and needs a mailbox that exists. The sent one keeps the
  // mailbox from which it left.
  expect([failed, sent].map(({ id }) => store.getMessage(id)?.account_id)).toEqual([to, from]);
});

test('a mailbox keeps its password until there is a new one, and never shows it', () => {
  const store = temporaryEmails();
  const id = store.saveAccount({
    ...MAILBOX,
    fromEmail: ' Ada@Shop.example',
    secretEnc: 'sealed',
    unsubscribeText: ' ',
  });
  // The address was trimmed and put in lower case, and the unsubscribe text, which is only a
  // space, became null.
  expect(store.getAccount(id)).toMatchObject({
    from_email: 'ada@shop.example',
    smtp_port: 465,
    smtp_secure: 0,
    imap_secure: 1,
    daily_cap: 50,
    unsubscribe_enabled: 1,
    unsubscribe_text: null,
  });
  store.updateInboxAccount(id, { oauth_secret_enc: 'sealed', inbox_secret_enc: 'sealed', inbox_enabled: 1 });
  // The same id changes the existing mailbox. This must not touch the inbox settings, which are
  // saved through a separate method.
  store.saveAccount({ ...MAILBOX, id, secretEnc: '', unsubscribeEnabled: false, smtpSecure: true });
  expect(store.getAccount(id)).toMatchObject({ secret_enc: 'sealed', inbox_enabled: 1, smtp_secure: 1 });
  // Three columns hold the word "sealed" by now, so this finds any of them that the list would
  // give away.
  expect(JSON.stringify(store.listAccounts())).not.toContain('sealed');
  store.saveAccount({ ...MAILBOX, id, secretEnc: 'anew' });
  expect(store.getAccount(id)?.secret_enc).toBe('anew');

  at('2026-03-01T10:00:00.000Z');
  store.setAccountWarmupStarted(id);
  at('2026-03-02T10:00:00.000Z');
  // The second start comes a day later and must not move the date, or the warm-up would begin
  // again.
  store.setAccountWarmupStarted(id);
  // Neither is a member that updateInboxAccount may change. Both are ignored, as a changed id
  // would cut the mailbox off from everything that refers to it.
  const other = { label: 'x', id: 'y' } as object;
  store.updateInboxAccount(id, other);
  expect(store.getAccount(id)).toMatchObject({ label: null, warmup_started_at: '2026-03-01T10:00:00.000Z' });
  store.deleteAccount(id);
  // One comparison for two facts: the mailbox is not found, and the list adds nothing to the
  // array.
  expect([store.getAccount(id), ...store.listAccounts()]).toEqual([null]);
  expect(() => store.saveAccount({ fromEmail: 'x@y.zz' } as typeof MAILBOX)).toThrow('NOT NULL');
});

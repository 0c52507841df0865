/*
 * Calls the campaign channels by name through `campaigns`, the way the app would, and then reads
 * the outcome back from the store instead of relying on the answer alone. Each test builds its own
 * desk with `campaignsAt`, which starts with one campaign, Potters. Only the test about stopping a
 * campaign passes a real mail server, because it has to see one e-mail leave while others stay.
 * Searches go to a mock, so what is checked there is the request and not its result.
 */
import { expect, test, vi } from 'vitest';
import type { CampaignSettings } from '../../../src/shared/shared.ts';
import { mailServer } from '../sending/setup.ts';
import { campaignsAt } from './setup.ts';

const server = mailServer();
const agentId = 'a';

test('a campaign of an earlier version gets its settings once, and keeps its position', async () => {
  const { campaigns, db, campaignId, store } = campaignsAt();
  // Potters starts without settings, whereas Cups has one of its own. This difference decides
  // which of them is filled in below.
  const ids = [campaignId, db.createCampaign({ agentId, name: 'Cups', settings: { offer: 'Tea' } })];
  const researchLastAttemptAt = '2026-03-02T02:00:00.000Z';
  // An attempt time on its own does not count as having settings: the listing still fills in the
  // rest, but must not lose this time, or the campaign would forget when it last searched.
  db.updateCampaign(campaignId, { settings: { researchLastAttemptAt } });
  const listed = async (of = agentId) => {
    const answer = await campaigns('email-list-campaigns', { agentId: of });
    return answer.ok ? answer.campaigns : [];
  };
  expect((await listed()).map(({ name }) => name).sort()).toEqual(['Cups', 'Potters']);
  expect(db.getCampaign(campaignId)).toMatchObject({
    settings: {
      sourceMode: 'organic',
      sendWindowStart: '09:00',
      sequenceLength: 3,
      researchLastAttemptAt,
    },
    contextSnapshot: { version: 1, businessName: 'Ada' },
  });
  // One stored setting is enough for a campaign to be left as it is, so Cups gets no defaults.
  expect(db.getCampaign(ids[1])?.settings).toEqual({ offer: 'Tea' });
  // The second listing finds the settings in place and must not write again, so the time of the
  // last change stays.
  const before = db.getCampaign(campaignId)?.updated_at;
  await listed();
  expect(db.getCampaign(campaignId)?.updated_at).toBe(before);
  // The campaigns are listed even when their profile is no longer stored.
  store.saveAgents([]);
  expect(await listed()).toHaveLength(2);
});

test('saving changes only what is given, and does not restart the research', async () => {
  const { campaigns, db, mailbox } = campaignsAt();
  const save = (campaign: object) => campaigns('email-save-campaign', { agentId, campaign });
  // Nearly every value here breaks a limit. The name is trimmed, the repeated and the unknown
  // source go, and 250 people become 100. Of four steps three remain: the first wait becomes 0
  // whatever was given, the second is raised from 0 to 1, and the third is lowered from 45 to 30
  // days.
  const answer = await save({
    name: ' Potters ',
    goal: 'Sell kilns',
    settings: { offer: 'A kiln', discoverySources: ['github', 'github', 'twitter'], dailyProspectQuota: 250 },
    listMeta: { fileName: 'people.csv' },
    steps: [{ waitDays: 5 }, { waitDays: 0 }, { waitDays: 45, promptHint: 'last' }, { waitDays: 60 }],
  });
  const id = answer.ok ? answer.id : '';
  expect(db.getCampaign(id)).toMatchObject({
    name: 'Potters',
    status: 'active',
    settings: {
      discoverySources: ['github'],
      dailyProspectQuota: 100,
      sequenceLength: 3,
      researchSchedule: { enabled: true, windowStart: '02:00', windowEnd: '07:00', timezone: 'local' },
    },
    steps: [{ wait_days: 0 }, { wait_days: 1 }, { wait_days: 30, prompt_hint: 'last' }],
  });

  const settings = db.getCampaign(id)?.settings as CampaignSettings;
  // The earlier settings are spread in, so that this write adds an attempt time and keeps the
  // offer for the checks below.
  db.updateCampaign(id, { settings: { ...settings, researchLastAttemptAt: '2026-03-02T02:00:00.000Z' } });
  // One acceptable value and two that must have no effect: the attempt time belongs to the
  // research and cannot be set by saving, and a tone has to be a text.
  const more = {
    emailAccountId: mailbox(),
    researchLastAttemptAt: '2020-01-01',
    emailTone: { is: 'rubbish' },
  };
  // A blank name keeps the old one when the campaign exists, while a new campaign with a blank
  // name is refused. The list details are merged, so the file name survives next to `personalize`.
  expect(await save({ id, name: ' ', settings: more, listMeta: { personalize: false } })).toEqual({
    ok: true,
    id,
  });
  expect(db.getCampaign(id)).toMatchObject({
    name: 'Potters',
    goal: 'Sell kilns',
    settings: {
      offer: 'A kiln',
      emailAccountId: more.emailAccountId,
      researchLastAttemptAt: '2026-03-02T02:00:00.000Z',
    },
    listMeta: { fileName: 'people.csv', personalize: false },
    steps: { length: 3 },
  });
  expect(db.getCampaign(id)?.settings).not.toHaveProperty('emailTone');

  // A campaign can be paused even if its mailbox has been deleted.
  db.deleteAccount(more.emailAccountId);
  // Only the status is given, so the stored mailbox is not checked again. Naming a missing mailbox
  // in the settings is refused, as the next test shows.
  expect(await save({ id, status: 'paused' })).toEqual({ ok: true, id });
});

test.each([
  [{ id: 'gone' }, 'Campaign not found'],
  [{ name: ' ' }, 'Campaign name is required'],
  [{ name: 'Cups', status: 'done' }, 'Invalid campaign status'],
  [
    { name: 'Cups', settings: { emailAccountId: 'gone' } },
    'That sending account no longer exists. Pick another one.',
  ],
])('%j is refused, and nothing is stored', async (campaign, error) => {
  const { campaigns, db } = campaignsAt();
  expect(await campaigns('email-save-campaign', { agentId, campaign: campaign as object })).toEqual({
    ok: false,
    error,
  });
  // The one campaign left is Potters, which was there from the start.
  expect(db.listCampaigns(agentId)).toHaveLength(1);
});

test('a copy of a campaign is paused, and contains neither the people nor the file of a list', async () => {
  const { campaigns, db } = campaignsAt();
  const campaignId = db.createCampaign({
    agentId,
    name: 'List',
    source: 'csv',
    settings: { offer: 'A kiln' },
    listMeta: { fileName: 'people.csv', listType: 'contact', importedAt: '', rowCount: 3 },
  });
  // The stored settings hold just the offer. The copy also gets a source mode that matches its
  // source, and the usual three steps with waits of 0, 3 and 7 days.
  const answer = await campaigns('email-duplicate-campaign', { agentId, campaignId });
  expect(db.getCampaign(answer.ok ? answer.id : '')).toMatchObject({
    name: 'List (copy)',
    status: 'paused',
    source: 'csv',
    settings: { offer: 'A kiln', sourceMode: 'csv' },
    listMeta: null,
    steps: [{ wait_days: 0 }, { wait_days: 3 }, { wait_days: 7 }],
  });
  // A campaign of another profile gets the same answer as one that does not exist.
  expect(await campaigns('email-duplicate-campaign', { agentId: 'other', campaignId })).toEqual({
    ok: false,
    error: 'Campaign not found',
  });
});

test.each(['paused', 'archived', 'deleted'] as const)(
  'no e-mail of a campaign that is %s is sent, not even those sent individually',
  async (end) => {
    const { campaigns, mailbox, draft, ask, db, campaignId, sending, progress } = campaignsAt(server());
    mailbox();
    const other = db.createCampaign({ agentId, name: 'Cups' });
    // Bo and Cy belong to the campaign that is about to end, Di to the other one.
    const [bo, cy] = ['bo', 'cy'].map((name) => draft(`${name}@pots.example`).id);
    const di = draft('di@pots.example', { campaignId: other }).id;
    // All three are requested before the campaign ends, so the sender has to check the campaign
    // again when it gets to each e-mail, and not just when it is asked.
    for (const messageId of [bo, cy, di]) await ask('email-send-now', { agentId, messageId });
    if (end === 'deleted') await campaigns('email-delete-campaign', { agentId, campaignId });
    else await campaigns('email-save-campaign', { agentId, campaign: { id: campaignId, status: end } });
    // Di was requested last. That her e-mail arrives shows that ending one campaign does not hold
    // up the others.
    await vi.waitFor(() => expect(db.getMessage(di)?.status).toBe('sent'));
    // Deleting a campaign cancels its e-mails for good, while pausing or archiving leaves them
    // approved.
    const kept = end === 'deleted' ? 'cancelled' : 'approved';
    expect([bo, cy].map((id) => db.getMessage(id)?.status)).toEqual([kept, kept]);
    expect(progress().filter(({ phase }) => phase === 'blocked')).toHaveLength(2);
    await sending.close();
  },
);

test('a search for people needs an active campaign, and finds five at most', async () => {
  const { campaigns, db, campaignId, searchNow } = campaignsAt();
  const find = (count?: number) => campaigns('find-email-prospects-now', { agentId, campaignId, count });
  // Twelve people are asked for, but the search is started with five.
  expect(await find(12)).toEqual({ ok: true });
  expect(searchNow).toHaveBeenCalledWith(agentId, { campaignId, prospectsOverride: 5 });
  db.updateCampaign(campaignId, { status: 'paused' });
  expect(await find()).toEqual({ ok: false, error: 'Resume this campaign before researching.' });
  // The refused request must not have reached the search, so the count is still one.
  expect(searchNow).toHaveBeenCalledOnce();
});

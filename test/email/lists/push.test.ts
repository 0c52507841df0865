import { expect, test } from 'vitest';
import { normalizePerson, schedule } from '../../../src/email/lists/pushed-people.ts';
import { campaignIn } from '../store/temporary.ts';
import { lists } from './setup.ts';

const ABOUT = { name: 'Potters', goal: 'Sell kilns', audience: 'Potters who fire twice a week' };

test.each([
  [{ name: 'Bo', domain: 'HTTPS://WWW.Pots.example/about?x' }, { domain: 'pots.example' }],
  [
    { name: 'Bo', email: 'BO@pots.example' },
    { domain: 'pots.example', identityKey: 'e:bo@pots.example' },
  ],
  [{ name: 'Bo', email: 'bo@gmx.net' }, { domain: null }],
  [{ name: 'Bo', email: 'gmail.team@pots.example' }, { domain: 'pots.example' }],
  [
    { name: ' Bo \n Li ', linkedinUrl: 'linkedin.com/in/Bo/?from=x#top' },
    { contactName: 'Bo Li', linkedinUrl: 'https://linkedin.com/in/bo' },
  ],
  [
    { name: 'Bo', company: 'Pots', signals: { raised: 3 }, externalId: 'A7' },
    { signals: '{"raised":3}', identityKeys: ['x:mcp:a7', 'n:bo|o:pots'] },
  ],
  [{ name: '', contactName: 'Bo', company: 'Pots' }, { failReason: 'Person name is required' }],
  [{ name: 'Bo', email: 'bo at pots' }, { failReason: 'Invalid email address' }],
  [{ name: 'Bo' }, { failReason: 'Add an email, company, domain, or LinkedIn URL' }],
  ['Bo', { status: 'failed', failReason: 'Person must be an object', identityKeys: [] }],
])('%o is read as a person', (person, row) => {
  expect(normalizePerson(person, 0)).toMatchObject(row);
});

test.each([
  [{ intervalMinutes: 4 }, 'intervalMinutes must be between 5 and 1440'],
  [{ batchSize: 1.5 }, 'batchSize must be between 1 and 25'],
  [{ dailyProspectQuota: 'many' }, 'dailyProspectQuota must be between 1 and 100'],
  [{ windowStart: 'noon' }, 'windowStart and windowEnd must use 24-hour HH:MM format'],
])('%o is not a valid schedule', (input, error) => {
  expect(() => schedule(input)).toThrow(error);
});

test('a new list accepts only new people, and says why it leaves out the others', async () => {
  const { ask, db } = lists();
  const push = (people: unknown, more: object = { campaign: ABOUT }) =>
    ask('email-mcp-push-list', { businessProfileId: ' a ', people, ...more });
  db.addSuppression({ email: 'no@no.example', reason: 'manual' });
  campaignIn(db).send('old@old.example');
  db.upsertProspect({ email: 'met@met.example' });
  const person = (email: string) => ({ name: email.split('@')[0], email });
  const answer = await push([
    person('bo@pots.example'),
    'Bo',
    person('Bo@pots.example'),
    ...['no@no.example', 'old@old.example', 'met@met.example'].map(person),
  ]);
  if (!answer.ok) throw new Error(answer.error);
  const { campaignId } = answer;
  expect(answer).toMatchObject({
    received: 6,
    accepted: [{ rowIndex: 0, email: 'bo@pots.example', status: 'pending' }],
    processing: { active: true, dailyProspectQuota: 10, researchSchedule: { batchSize: 1 } },
  });
  expect(answer.excluded.map(({ rowIndex, status, reason }) => [rowIndex, status, reason])).toEqual([
    [1, 'failed', 'Person must be an object'],
    [2, 'duplicate', 'Duplicate in this MCP push'],
    [3, 'suppressed', 'Address is on the suppression list'],
    [4, 'already_emailed', 'Address was already emailed by Tarvo'],
    [5, 'duplicate', 'Already present in the Tarvo prospect database'],
  ]);
  expect(db.getCampaign(campaignId)).toMatchObject({
    source: 'mcp',
    listMeta: { rowCount: 6, listContext: 'Sell kilns' },
  });

  // A paused campaign stays paused.
  db.updateCampaign(campaignId, { status: 'paused' });
  const more = {
    campaignId,
    campaign: {
      dailyProspectQuota: 50,
      researchSchedule: { dailyProspectQuota: 20, windowStart: '01:00:00' },
    },
  };
  const both = await Promise.all([
    push([person('bo@pots.example'), person('cy@pots.example')], more),
    push([person('cy@pots.example')], { campaignId }),
  ]);
  expect(both).toMatchObject([
    {
      accepted: [{ rowIndex: 7, email: 'cy@pots.example' }],
      excluded: [{ rowIndex: 6, reason: `Already present in campaign ${campaignId}` }],
      processing: { active: false, dailyProspectQuota: 20, researchSchedule: { windowStart: '01:00' } },
    },
    { acceptedCount: 0, processing: { dailyProspectQuota: 20 } },
  ]);
  expect(db.getCampaign(campaignId)?.status).toBe('paused');
  expect(await ask('email-mcp-get-list', { campaignId, statuses: ['pending'], limit: '1' })).toMatchObject({
    status: 'paused',
    funnel: { total: 9 },
    rows: [{ rowIndex: 0 }],
    nextCursor: 1,
  });
  expect(await ask('email-mcp-list-lists', { businessProfileId: 'a' })).toMatchObject({
    lists: [{ campaignId, total: 9 }],
  });
  db.deleteListCampaign(campaignId);
  expect(await push([person('di@pots.example')], { campaignId })).toMatchObject({
    error: 'List campaign not found for this Business Profile',
  });
});

test('an invalid list from another program stores nothing', async () => {
  const { ask, db } = lists();
  const organic = db.createCampaign({ agentId: 'a', name: 'Found' });
  const foreign = db.createCampaign({ agentId: 'b', name: 'Foreign', source: 'mcp' });
  const bo = { name: 'Bo', company: 'Pots' };
  const refusals: [object, string][] = [
    [{ businessProfileId: 'x', people: [bo] }, 'Business Profile not found'],
    [{ people: [] }, 'people must contain at least one person'],
    [{ people: Array(501).fill(bo) }, 'people may contain at most 500 entries per call'],
    [{ people: [bo] }, 'campaign.name is required'],
    [{ people: [bo], campaign: null }, 'campaign.name is required'],
    [
      { people: [bo], campaign: { ...ABOUT, emailAccountId: 'gone' } },
      'That sending account no longer exists. Pick another one.',
    ],
    [{ people: [bo], campaignId: organic }, 'People can only be appended to a list campaign'],
    [{ people: [bo], campaignId: foreign }, 'List campaign not found for this Business Profile'],
  ];
  for (const [payload, error] of refusals) {
    const asked = { businessProfileId: 'a', people: undefined, ...payload };
    expect(await ask('email-mcp-push-list', asked)).toEqual({ ok: false, error });
  }
  expect(db.getDb().get('SELECT count(*) n FROM list_rows')).toEqual({ n: 0 });
  expect(await ask('email-mcp-get-list', { campaignId: organic })).toMatchObject({
    error: 'List campaign not found',
    rows: [],
  });
});

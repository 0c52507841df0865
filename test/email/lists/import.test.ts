import { expect, test, vi } from 'vitest';
import { at, campaignIn } from '../store/temporary.ts';
import { file, lists, toldOf } from './setup.ts';

const PEOPLE = `Name;Firma;E-Mail;Notiz
Jonas Brandt;Praxis Brandt;jonas@brandt.example;"fragt nach dem Preis;
für zwei Standorte"
JONAS BRANDT;Praxis Brandt;Jonas@Brandt.example;
;Ohne Namen;;
Anna Keller;Keller;anna@keller;
Gone Girl;Gone;gone@gone.example;
Known Bo;Pots;bo@pots.example;
`;

test('a file is mapped, checked, and imported with every row', async () => {
  const { ask, pick, db, events } = lists();
  db.addSuppression({ email: 'gone@gone.example', reason: 'manual' });
  campaignIn(db).send('bo@pots.example');
  const { chosen, ...parsed } = await pick(file('Messe.Augsburg.csv', `\uFEFF${PEOPLE}`));
  expect(parsed).toMatchObject({ rowCount: 6, headers: ['Name', 'Firma', 'E-Mail', 'Notiz'], errors: [] });
  expect(chosen).toMatchObject({ listType: 'contact', mapping: { contactName: 0, email: 2 } });

  expect(await ask('email-csv-validate', chosen)).toEqual({
    ok: true,
    total: 6,
    importable: 1,
    missingDomain: 0,
    missingName: 1,
    invalidEmail: 1,
    duplicatesInFile: 1,
    refused: 0,
    refusedIn: [],
    suppressed: 1,
    alreadyEmailed: 1,
  });
  const campaign = { listContext: ' Ein Termin ', steps: Array(4).fill({ waitDays: 3 }), personalize: false };
  const answer = await ask('email-csv-import', { agentId: 'a', ...chosen, campaign });
  expect(answer).toMatchObject({ ok: true, imported: 6, flagged: 2 });
  const { campaignId } = answer as { campaignId: string };
  expect(db.getCampaign(campaignId)).toMatchObject({
    name: 'Messe.Augsburg',
    goal: 'Ein Termin',
    source: 'csv',
    status: 'active',
    contextSnapshot: { businessName: 'Ada' },
    settings: {
      sourceMode: 'csv',
      listType: 'contact',
      sequenceLength: 3,
      sendWindowStart: '09:00',
      emailAccountId: null,
    },
    listMeta: { fileName: 'Messe.Augsburg.csv', rowCount: 6, personalize: false, contextBrief: null },
    steps: [{ wait_days: 0 }, { wait_days: 3 }, { wait_days: 3 }],
  });
  const { rows } = db.listRowsPage(campaignId);
  expect(rows.map(({ status, failReason, contactEmail }) => [status, failReason, contactEmail])).toEqual([
    ['pending', null, 'jonas@brandt.example'],
    ['duplicate', 'Duplicate of another row in this file', 'jonas@brandt.example'],
    ['failed', 'No contact name in this row', null],
    ['pending', null, null],
    ['pending', null, 'gone@gone.example'],
    ['pending', null, 'bo@pots.example'],
  ]);
  expect(events).toContainEqual(['outreach-email-updated', { agentId: 'a' }]);
  expect(await ask('email-csv-import', { agentId: 'a', ...chosen, campaign })).toMatchObject({
    error: 'File expired — please pick it again',
  });
});

test('columns that the user ignores are not stored', async () => {
  const { ask, pick, db, chat } = lists();
  chat.mockImplementation(toldOf({}));
  const { chosen } = await pick(file('a.csv', 'Name,E-Mail,Born,Note\nBo Li,bo@pots.example,SECRET,Kilns'));
  const mapping = { ...chosen.mapping, signals: [3] };
  await ask('email-csv-import', { agentId: 'a', ...chosen, mapping, campaign: {} });
  const [{ stored }] = db.getDb().all<{ stored: string }>('SELECT raw_json AS stored FROM list_rows');
  expect(JSON.parse(stored)).toEqual({ Name: 'Bo Li', 'E-Mail': 'bo@pots.example', Note: 'Kilns' });
});

test('a list that contains only addresses is a list of people', async () => {
  const { ask, pick, db } = lists();
  const { chosen } = await pick(file('emails.csv', 'Email\nmila@pots.example\nBo Li <bo@gmail.com>\n-'));
  expect(chosen.listType).toBe('contact');
  const answer = await ask('email-csv-import', { agentId: 'a', ...chosen, campaign: {} });
  const { rows } = db.listRowsPage((answer as { campaignId: string }).campaignId);
  expect(rows.map(({ status, contactName, contactEmail }) => [status, contactName, contactEmail])).toEqual([
    ['pending', null, 'mila@pots.example'],
    ['pending', 'Bo Li', 'bo@gmail.com'],
    ['failed', null, null],
  ]);
});

test('in a list of companies, a row needs a name, a web site or an address', async () => {
  const { ask, pick, db } = lists();
  const rows = ',,hello@cups.example\n,,hello@gmail.com\nPots,,\n,,,7\n,,,7\n,,,\n,,,';
  const { chosen } = await pick(file('companies.csv', `Company,Website,Email,Size\n${rows}`));
  expect(chosen.listType).toBe('company');
  expect(await ask('email-csv-validate', chosen)).toMatchObject({
    importable: 3,
    missingDomain: 2,
    duplicatesInFile: 0,
  });
  const answer = await ask('email-csv-import', { agentId: 'a', ...chosen, campaign: {} });
  const stored = db.listRowsPage((answer as { campaignId: string }).campaignId).rows;
  expect(stored.map(({ status, domain }) => [status, domain])).toEqual([
    ['pending', 'cups.example'],
    ['pending', null],
    ['pending', null],
    ['no_domain', null],
    ['no_domain', null],
  ]);
});

test('a file is remembered until it is imported, or until another one is chosen much later', async () => {
  const { ask, pick, db } = lists();
  const people = file('old.csv', 'Name\nMila');
  at('2026-03-01T10:00:00.000Z');
  const { chosen } = await pick(people);
  at('2026-03-01T11:00:00.000Z');
  expect(await ask('email-csv-validate', chosen)).toMatchObject({ ok: true });
  vi.spyOn(db, 'createList').mockRejectedValueOnce(new Error('The disk is full'));
  const asked = { agentId: 'a', ...chosen, campaign: {} };
  expect(await ask('email-csv-import', asked)).toEqual({ ok: false, error: 'The disk is full' });
  expect(await ask('email-csv-validate', chosen)).toMatchObject({ ok: true });
  await pick(file('new.csv', 'Name\nMila'));
  expect(await ask('email-csv-validate', chosen)).toMatchObject({ ok: false });
});

test.each([
  ['Name,Email', 'No data rows found'],
  ['', 'Empty file'],
  [`Name\n${'x'.repeat(5 * 2 ** 20)}`, 'File is larger than 5 MB'],
])('a file without people is refused (%#)', async (content, error) => {
  const { ask, choose } = lists();
  choose(file('bad.csv', content));
  expect(await ask('email-csv-parse', undefined)).toMatchObject({ ok: false, error });
  expect(await ask('email-csv-parse', undefined)).toEqual({ ok: false, cancelled: true, errors: [] });
});

test('documents are summarised', async () => {
  const { ask, choose, chat } = lists();
  const [one, two] = [file('kilns.md', 'Kilns'), file('prices.csv', 'Kiln;Price\nSmall;900')];
  const asked = { agentId: 'a', goalText: 'Sell kilns', existingBrief: 'They are hot.' };
  choose(one, two);
  chat.mockResolvedValueOnce('```text\nWe sell kilns.\n```');
  expect(await ask('email-context-parse', asked)).toEqual({
    ok: true,
    brief: 'We sell kilns.',
    files: [
      { fileName: 'kilns.md', chars: 5, truncated: false },
      { fileName: 'prices.csv', chars: 24, truncated: false },
    ],
  });
  expect(chat).toHaveBeenCalledWith(
    [
      expect.anything(),
      {
        role: 'user',
        content: `Campaign goal:
Sell kilns

Existing brief (fold the new documents into it):
They are hot.

--- Document: kilns.md ---
Kilns

--- Document: prices.csv ---
Kiln | Price
Small | 900`,
      },
    ],
    expect.anything(),
    expect.anything(),
  );
  choose(one, one, one, one);
  expect(await ask('email-context-parse', asked)).toEqual({ ok: false, error: 'Pick up to 3 documents' });
  choose(one);
  chat.mockResolvedValueOnce('```\n```');
  expect(await ask('email-context-parse', asked)).toMatchObject({
    error: 'The model returned an empty brief — try again.',
  });
});

/*
 * Checks how a spreadsheet of people is mapped to columns, imported as a campaign and worked
 * through on its card. The first tests call plain functions on a mapping or on problem counts. The
 * later ones drive the main page in a browser: `open` loads it with one list and leaves it on the
 * Prospects tab, and `answers` holds the replies to the page's calls. A test changes the page's
 * world by altering an object that an answer reads, or by replacing an answer, and then sends an
 * event or clicks so that the page asks again.
 */
import { afterAll, afterEach, expect, test } from 'vitest';
import {
  attentionText,
  type ListImport,
  missingColumns,
  type ParsedFile,
  type Problems,
  readMapping,
  suggestedTargets,
  type Target,
} from '../../src/pages/main/lists/import/state.ts';
import type { ColumnMapping, ListRow, ListStatus } from '../../src/shared/shared.ts';
import { initial } from './agents.ts';
import { campaign, mailbox, profile } from './emails.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

/**
 * Fields with one column use null for "no column", since 0 is a valid index: the first column.
 * Fields that may take several columns use an empty list instead.
 */
const NO_COLUMNS: ColumnMapping = {
  company: null,
  website: null,
  contactName: null,
  firstName: null,
  lastName: null,
  email: null,
  title: null,
  linkedinUrl: null,
  externalRef: null,
  location: null,
  moreEmails: [],
  morePlaces: [],
  signals: [],
  noEmails: [],
  wantsEmails: [],
};
/**
 * Mapped numbers are zero-based positions in `headers`: `contactName: 0` is "Name", `email: 2` is
 * "E-Mail" and `signals: [1]` is "Notes". "Stand", at 3, belongs to no field, which the import
 * test needs for its question about that column.
 */
const FILE: ParsedFile = {
  ok: true,
  filePath: '/home/ada/fair.munich.csv',
  fileName: 'fair.munich.csv',
  headers: ['Name', 'Notes', 'E-Mail', 'Stand'],
  rowCount: 3,
  sampleRows: [['Jonas Brandt', '', 'jonas@brandt.example', 'B4']],
  suggestedMapping: { ...NO_COLUMNS, contactName: 0, email: 2, signals: [1] },
  listTypeGuess: 'contact',
  errors: [{ line: 3, msg: 'Row has 5 columns, expected 4' }],
};
/**
 * A result in which all three rows can be imported. Tests spread it and raise single counts, so
 * each expected text depends on just the counts named there.
 */
const PROBLEMS: Problems = {
  ok: true,
  total: 3,
  importable: 3,
  missingDomain: 0,
  missingName: 0,
  invalidEmail: 0,
  duplicatesInFile: 0,
  refused: 0,
  refusedIn: [],
  alreadyEmailed: 0,
  suppressed: 0,
};

// Covers both directions: `suggestedTargets` turns a mapping into one target per header, and
// `readMapping` turns such a list back into a mapping.
test('of two columns for one field the first is used, but all of them for addresses and locations', () => {
  expect(suggestedTargets(FILE)).toEqual(['contactName', 'signals', 'email', '']);
  // The position in this list is the column index. Email stands at 1 and 3, title at 2 and 6,
  // location at 5 and 7, signals at 0 and 4.
  const targets: Target[] = [
    'signals',
    'email',
    'title',
    'email',
    'signals',
    'location',
    'title',
    'location',
    'noEmails',
  ];
  // The first email and location columns fill the single fields and the later ones go to
  // `moreEmails` and `morePlaces`. A second title has no such overflow list, so column 6 is
  // dropped while column 2 stays.
  const suggestedMapping = readMapping(targets);
  expect(suggestedMapping).toEqual({
    ...NO_COLUMNS,
    email: 1,
    moreEmails: [3],
    title: 2,
    location: 5,
    morePlaces: [7],
    signals: [0, 4],
    noEmails: [8],
  });
  // Going back restores every column except 6, whose title was lost in the mapping. Passing
  // `targets` as headers gives the nine columns needed here, and `with` copies the array, so
  // `targets` itself stays unchanged.
  expect(suggestedTargets({ ...FILE, headers: targets, suggestedMapping })).toEqual(targets.with(6, ''));
});

// An empty result means that the columns suffice. An email column is enough for either type of
// list, whereas a contact list with only a first name is turned down, even with a company beside
// it.
test.each<[ListImport['listType'], Target[], string]>([
  ['company', ['location'], 'A company list needs a company name, website or email column.'],
  ['company', ['email'], ''],
  ['company', ['website'], ''],
  [
    'contact',
    ['firstName', 'company'],
    'A contact list needs a name column (full name, or first + last) or an email column.',
  ],
  ['contact', ['email'], ''],
  ['contact', ['firstName', 'lastName'], ''],
])('a %s list with %o', (listType, targets, missing) => {
  expect(missingColumns({ listType, targets })).toBe(missing);
});

// Counts of zero are left out, and with nothing to report the text is empty. Missing names come
// before suppressed rows, although the overrides here name them the other way round.
test('the number of rows that need attention is shown in words', () => {
  expect(attentionText(PROBLEMS)).toBe('');
  expect(attentionText({ ...PROBLEMS, suppressed: 1, missingName: 2 })).toBe(
    'Needs attention: 2 missing a name · 1 on your suppression list.',
  );
});

/**
 * The launch is awaited while the tests are still being collected, so if it fails, the plain
 * function tests above fail to run as well.
 */
const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// The hook also runs after the plain tests, which open no page, hence the optional call.
afterEach(() => main?.close());

/**
 * The counts in `byStatus` add up to `total`: 2 + 1 + 1 = 4. Overrides are shallow, so a test that
 * passes `byStatus` replaces all of its counts and has to keep the sum itself.
 */
const status = (fields: Partial<ListStatus> = {}): ListStatus => ({
  campaignId: 'c1',
  name: 'Fair',
  status: 'active',
  listType: 'contact',
  fileName: 'fair.csv',
  importedAt: null,
  goal: null,
  personalize: true,
  contextFiles: [],
  total: 4,
  byStatus: { pending: 2, no_email: 1, drafted: 1 },
  draining: false,
  paused: false,
  ...fields,
});

/**
 * Returns the `campaigns` array that the answer below reads, so a test can add a campaign while
 * the page is open. Entries in `answers` come last and replace the defaults of the same name.
 */
async function open(list: ListStatus, answers: Answers = {}) {
  const campaigns = [campaign('c1', { name: 'Fair', source: 'csv' })];
  main = await pages.open('main', {
    answers: {
      getAgents: [profile],
      listEmailAccounts: { ok: true, accounts: [mailbox('maya')] },
      // A function is evaluated at each call, and the clone gives the page a snapshot. Later
      // changes to the array therefore reach the page through a new read, not through a shared
      // object.
      listEmailCampaigns: () => ({ ok: true, campaigns: structuredClone(campaigns) }),
      listEmailCampaignProspects: { ok: true, prospects: [] },
      emailListStatus: () => ({ ok: true, lists: [structuredClone(list)] }),
      emailListProcess: { ok: true },
      emailListRowRetry: { ok: true },
      ...answers,
    },
  });
  // The agent has to be known before the clicks that follow, which go through Outreach and the
  // campaign to its Prospects tab, where the list card is.
  await main.send('init', initial([profile]));
  await main.click('nav button::-p-text(Outreach)');
  await main.click('.campaign-card .open');
  await main.click('.campaign-workspace [role=tab]::-p-text(Prospects)');
  return { campaigns };
}

test('a list shows its progress, and whom the agent is researching', async () => {
  const list = status();
  await open(list);
  await main.click('.list-card button::-p-text(Personalize now)');
  await main.reads('.toast', /^Personalizing your list/);
  // The object is changed in place because the status answer holds on to this very `list`; a new
  // object would not reach it. The counts still add up to 4, with one pending row now processing.
  Object.assign(list, { draining: true, byStatus: { pending: 1, processing: 1, no_email: 1, drafted: 1 } });
  // Changing `list` does not tell the page anything. This event makes it read the status again,
  // and the general progress line appears as long as no row has been named.
  await main.send('outreach-email-updated', { agentId: 'profile' });
  await main.reads('.list-card .live', 'Working through your list…');
  // A progress event carries its own numbers, so the line can name the person and show 2/4 without
  // the list status having changed.
  await main.send('email-list-progress', {
    campaignId: 'c1',
    phase: 'row-start',
    label: 'Jonas Brandt',
    done: 2,
    total: 4,
  });
  await main.reads('.list-card .live', 'Researching Jonas Brandt… (2/4)');
  // `status()` supplies all fields again, so this also sets `draining` back to false. Merging only
  // the new counts would leave the list marked as running.
  Object.assign(list, status({ byStatus: { no_email: 1, drafted: 3 } }));
  await main.send('email-list-progress', { campaignId: 'c1', phase: 'done' });
  await main.page.waitForFunction(() => !document.querySelector('.list-card .live'));
  // With one row lacking an address and three drafted, nothing is pending, so the card offers no
  // main button. This is checked once the live line is gone, because the card is redrawn at that
  // point.
  expect(await main.page.$$('.list-card .primary')).toHaveLength(0);
  // An error can arrive after the run has ended, and it has to be shown even though no live line
  // is left.
  await main.send('email-list-progress', { campaignId: 'c1', phase: 'error', error: 'Scoring failed' });
  await main.reads('.list-card .remark', 'Stopped: Scoring failed');
});

test('a stopped list can be resumed on its card, and rows that were left out can be opened there', async () => {
  const list = status({
    status: 'paused',
    paused: true,
    byStatus: { pending: 2, no_domain: 1, duplicate: 1 },
  });
  const row = { id: 'r1', rowIndex: 0, company: 'Pots', status: 'no_domain' } as ListRow;
  await open(list, {
    saveEmailCampaign: { ok: true, id: 'c1' },
    // The row takes its status from the requested filter: asking for duplicates gives a duplicate,
    // anything else a row without a domain. One row with the id r1 thus serves both parts of the
    // test.
    emailListRows: ({ statuses }) => ({
      ok: true,
      rows: [{ ...row, status: statuses?.[0] === 'duplicate' ? 'duplicate' : 'no_domain' }],
      nextCursor: null,
    }),
  });
  // Resuming takes two calls: the campaign is saved as active, and then its list is processed.
  // Saving alone would not start the work on the pending rows.
  await main.click('.list-card .live button::-p-text(Resume)');
  expect(await main.called('saveEmailCampaign')).toMatchObject([
    { campaign: { id: 'c1', status: 'active' } },
  ]);
  expect(await main.called('emailListProcess')).toEqual([{ agentId: 'profile', campaignId: 'c1' }]);
  await main.click('.list-card button::-p-text(Review issues)');
  await main.page.waitForSelector('.list-rows input');
  // The text is no website, so Enter leads to a message and not to a retry. The exact match on the
  // retry calls at the end proves that nothing was sent here.
  await main.page.type('.list-rows input', 'ask them');
  await main.page.keyboard.press('Enter');
  await main.reads('.toast', 'Enter the company website first.');
  await main.click('.list-card .counts button::-p-text(1 duplicate)');
  await main.click('.list-rows button::-p-text(Retry)');
  // The single call comes from the duplicate, which is retried as it is, without a corrected
  // value.
  expect(await main.called('emailListRowRetry')).toEqual([{ agentId: 'profile', rowId: 'r1' }]);
});

test('people are sent to the chosen Clay table, or to none', async () => {
  // Each id equals its name, so the table ids compared at the end can be read directly.
  const tables = ['Agencies', 'Studios'].map((name) => ({ id: name, name, webhookUrl: '', hasToken: false }));
  const integrations = { ok: true, clay: { tables } } as never;
  await open(status(), {
    getIntegrations: integrations,
    clayPushRows: { ok: true, pushed: 4, failed: 1 },
  });
  const choose = '[role=menuitem]::-p-text(Studios)';
  await main.click('.list-card button::-p-text(Send to Clay)');
  await main.page.waitForSelector(choose);
  // The menu still offers Studios while the integrations no longer contain it. The choice is
  // checked against a fresh read, so nothing is sent to a table that has gone.
  main.answers.getIntegrations = { ok: true, clay: { tables: tables.slice(0, 1) } } as never;
  await main.click(choose);
  await main.reads('.toast', 'The Clay table "Studios" is gone.');
  // With one table left there is nothing to choose: the click sends the rows straight to Agencies.
  // The reply of 4 pushed and 1 failed has to show up in the message.
  await main.click('.list-card button::-p-text(Send to Clay)');
  await main.reads('.toast', /^Sent 4 rows to Clay \(1 failed\)\./);
  main.answers.getIntegrations = integrations;
  await main.click('.list-card button::-p-text(Send to Clay)');
  await main.click(choose);
  // Waits for the second push, which has no message of its own to wait for. Two pushes in all
  // confirm that the attempt with the missing table made none.
  await main.called('clayPushRows', 2);
  expect((await main.called('clayPushRows')).map(({ tableId }) => tableId)).toEqual(['Agencies', 'Studios']);
});

test('a row is corrected in the list, and typing is not interrupted while others are processed', async () => {
  const row = { id: 'r1', rowIndex: 0, contactName: 'Jonas Brandt', status: 'no_email' } as ListRow;
  await open(status(), { emailListRows: { ok: false, error: 'Locked', rows: [] } });
  await main.click('.list-card button::-p-text(Review issues \\(1\\))');
  await main.reads('.list-card .notice p', 'The rows could not be read.');
  // The answer is replaced before the button in the notice is pressed, so this second read
  // succeeds and the rows appear without reopening the list.
  main.answers.emailListRows = { ok: true, rows: [row], nextCursor: null };
  await main.click('.list-card .notice button');
  await main.page.waitForSelector('.list-rows input');
  // The address is cut off after one letter of its ending. It is refused as it stands, and the
  // rest typed further down completes it.
  await main.page.type('.list-rows input', 'jonas@brandt.e');
  await main.page.keyboard.press('Enter');
  await main.reads('.toast', 'Enter a valid email address first.');
  // The count is taken before the event, so waiting for one more read proves that the rows were
  // loaded again while the field held unfinished text.
  const reads = main.count('emailListRows');
  await main.send('email-list-progress', { campaignId: 'c1', phase: 'row-done' });
  await main.called('emailListRows', reads + 1);
  // The keys go to whatever has the focus, without clicking the field again. The full address
  // arrives only if the reload kept both the focus and the text.
  await main.page.keyboard.type('xample');
  await main.page.keyboard.press('Enter');
  expect(await main.called('emailListRowRetry')).toEqual([
    { agentId: 'profile', rowId: 'r1', manualEmail: 'jonas@brandt.example' },
  ]);
  // The rows with any outcome can be shown, not only those that need the user.
  main.answers.emailListRows = ({ cursor }) => ({
    ok: true,
    rows: [{ ...row, id: `r${cursor}`, status: 'drafted' }],
    nextCursor: cursor ? null : 500,
  });
  // The first request has no cursor and gets 500 as the next one; the request with 500 gets null,
  // which ends the list. The ids differ by cursor, so the second row is added below the first.
  await main.click('.list-card .counts button::-p-text(1 drafted)');
  await main.click('.list-card button::-p-text(Show more)');
  await main.page.waitForSelector('.list-rows > li + li');
  expect((await main.called('emailListRows')).at(-1)).toMatchObject({ statuses: ['drafted'], cursor: 500 });
  expect(await main.has('.list-card button::-p-text(Show more)')).toBe(false);
});

test('a file becomes a campaign that is processed at once', async () => {
  // The validation splits the three rows into one that can be imported, one with an invalid
  // address and one refused because of the column "Désinscrit".
  const { campaigns } = await open(status(), {
    emailCsvParse: { ok: false, error: 'Empty file', errors: [] } as never,
    emailCsvValidate: { ...PROBLEMS, importable: 1, invalidEmail: 1, refused: 1, refusedIn: ['Désinscrit'] },
    emailContextParse: {
      ok: true,
      brief: 'SMS for practices',
      files: [{ fileName: 'a.pdf', chars: 9, truncated: false }],
    },
    // The new campaign is added to the array that the campaign answer reads, so the page finds c2
    // when it loads the campaigns after the import.
    emailCsvImport() {
      campaigns.push(campaign('c2', { name: 'Fair in Munich', source: 'csv' }));
      return { ok: true, campaignId: 'c2', imported: 3, flagged: 0 };
    },
  });
  // With two accounts the sender has to be picked, which the refusal near the end of the import
  // relies on.
  main.answers.listEmailAccounts = { ok: true, accounts: [mailbox('maya'), mailbox('sales')] };
  const [error, next] = ['#list-import footer .error', '#list-import footer .primary'];
  await main.click('[aria-label="Manage campaign"]');
  await main.click('[role=menuitem]::-p-text(New campaign from a list)');
  await main.click('#list-import button::-p-text(Choose CSV file…)');
  await main.reads(error, 'Empty file');
  // `unclear` also holds column indices: 1 is "Notes", which is already mapped to signals, and 3
  // is "Stand", which has no target yet.
  main.answers.emailCsvParse = { ...FILE, unclear: [1, 3] };
  await main.click('#list-import button::-p-text(Choose CSV file…)');
  await main.reads('#list-import .remark', 'Line 3: Row has 5 columns, expected 4');
  // Table rows count from 1, so rows 1 and 3 are columns 0 and 2, the name and the email. Without
  // both, a contact list can't go on.
  await main.page.select('.file-columns tr:nth-child(1) select', '');
  await main.page.select('.file-columns tr:nth-child(3) select', '');
  await main.page.click(next);
  await main.reads(error, /^A contact list needs a name column/);
  await main.page.select('.file-columns tr:nth-child(3) select', 'email');
  await main.page.select('.file-columns tr:nth-child(1) select', 'contactName');
  // The message has to vanish as soon as the columns suffice, before the button is pressed again.
  await main.page.waitForFunction((error) => !document.querySelector(error), {}, error);
  await main.page.click(next);
  await main.reads('.question', /Does the column “Stand” mark people who must get no emails\?/);
  await main.click('.question button::-p-text(Back)');
  // Giving "Stand" a meaning settles the question, so the next press leads on instead of asking
  // again.
  await main.page.select('.file-columns tr:nth-child(4) select', 'wantsEmails');
  // With a double click, the user has not read the last step yet.
  await main.page.click(next, { count: 2 });
  await main.reads('.list-campaign .summary b', '1 of 3 rows ready to personalize');
  await main.reads('.list-campaign .summary p:nth-child(2)', '1 left out: Désinscrit');
  // The second click of the double click landed on the last step and must not have started the
  // import.
  expect(main.count('emailCsvImport')).toBe(0);

  // Removing the only document also removes the brief that was drawn from it, which is why
  // `contextFiles` is empty in the campaign sent below.
  await main.click('#list-import button::-p-text(Add context docs)');
  await main.click('[aria-label="Remove a.pdf"]');
  expect(await main.has('#import-brief')).toBe(false);
  await main.page.type('#import-name', ' east');
  await main.page.select('#import-count', '2');
  // Selecting the content lets the typed 5 replace the suggested wait. Without it the digit would
  // be added to the old number.
  await main.page.$eval('#import-secondWait', (field) => (field as HTMLInputElement).select());
  await main.page.type('#import-secondWait', '5');
  await main.page.click(next);
  await main.reads(error, 'Choose the sending account for this list.');
  // Inboxes are checked every minute, which updates the accounts.
  const reads = main.count('listEmailAccounts');
  await main.send('email-inbox-status', null);
  // Waits until the accounts have really been read again; otherwise the next line could pass
  // before the update and prove nothing about the message surviving it.
  await expect.poll(() => main.count('listEmailAccounts')).toBe(reads + 1);
  await main.reads(error, 'Choose the sending account for this list.');
  await main.page.select('#import-emailAccountId', 'maya');
  await main.page.click(next);
  // The heading comes from the campaign the page reads after the import, not from the name typed
  // in the form, which was "fair.munich east".
  await main.reads('.campaign-head h1', 'Fair in Munich');
  const [{ campaign: sent, mapping, filePath }] = await main.called('emailCsvImport');
  expect({ mapping, filePath }).toEqual({
    filePath: FILE.filePath,
    mapping: { ...NO_COLUMNS, contactName: 0, email: 2, signals: [1], wantsEmails: [3] },
  });
  expect(sent).toMatchObject({
    name: 'fair.munich east',
    emailAccountId: 'maya',
    contextFiles: [],
    personalize: true,
    steps: [{ waitDays: 0 }, { waitDays: 5 }],
    sendWindowStart: '09:00',
  });
  // The id c2 comes from the reply to the import, so processing starts for the new campaign and
  // not for c1, which was open before.
  expect(await main.called('emailListProcess')).toEqual([{ agentId: 'profile', campaignId: 'c2' }]);
  await main.reads('.toast', /^Imported 3 rows — researching now\./);
});

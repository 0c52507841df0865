/*
 * Checks the analytics tab and its export dialogs in a browser page that gets prepared answers.
 * The local open function stores a new page in main, sends the agents with init and switches to
 * the tab; summary and action build complete answers from the few fields a test cares about.
 * Answers given as functions can depend on the request, fail, or stay pending, which is how
 * filters, retries and late replies are tried out. The rendered text is then compared, along with
 * the arguments of the calls the page made.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import type { ActivityAction, ActivityCount, ExportOptions } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { type Answers, launchPages, type OpenOptions, type OpenPage } from './harness.ts';

const pages = await launchPages();
afterAll(() => pages.close());

const maya = agent('maya', { personaName: 'Maya' });
/**
 * Fills the pickers of the table and of the export. The second agent has no name and is not among
 * the agents of the page, so it shows how a leftover agent is labelled.
 */
const options: ExportOptions = {
  datasets: {
    actions: {
      label: 'Published Actions',
      columns: [
        ['ts', 'Occurred at'],
        ['content', 'Content'],
      ],
      metadata: [],
    },
    runs: { label: 'Agent Runs', columns: [['run_id', 'Run ID']], metadata: [] },
    logs: { label: 'Detailed Run Logs', columns: [['message', 'Message']], metadata: [] },
  },
  channels: ['github-twitter', 'reddit'],
  agents: [
    { agent_id: 'maya', name: 'Maya' },
    { agent_id: 'gone', name: '' },
  ],
};

let main: OpenPage;
async function open(
  answers: Answers,
  { agents = [maya], ...more }: OpenOptions & { agents?: (typeof maya)[] } = {},
) {
  // The answers of a test are spread last, so they can replace the default export options.
  main = await pages.open('main', { answers: { getAnalyticsExportOptions: options, ...answers }, ...more });
  await main.send('init', initial(agents));
  await main.click('nav button::-p-text(Analytics)');
}
afterEach(() => main.close());

const period = (label: string) => main.click(`#runs-dashboard [role=tab]::-p-text(${label})`);

/**
 * Takes the successful kind of answer out of the type of the prepared ones: undefined is excluded
 * first, then the member that has totals is picked.
 */
type Summary = Extract<Exclude<Answers['getAnalyticsSummary'], undefined>, { totals: unknown }>;
function summary(totals: Partial<Record<ActivityCount, number>>, more: Partial<Summary> = {}): Summary {
  // Counts that a test leaves out stay undefined behind this cast, and the page is expected to
  // show them as 0.
  const counts = { ...totals } as Summary['totals'];
  return {
    range: '24h',
    totals: counts,
    deltas: {},
    hasPriorData: false,
    series: [],
    byChannel: [],
    ...more,
  };
}

/**
 * The time has no zone, so it is parsed as local time and the table reads 2:07 PM wherever the
 * tests run.
 */
function action(fields: Partial<ActivityAction>): ActivityAction {
  return {
    ts: Date.parse('2026-03-05T14:07:30'),
    type: 'comment',
    method: 'public',
    recipient: 'ada',
    agentName: 'Maya',
    subject: '',
    content: 'Hello',
    sourceUrl: '',
    destinationUrl: '',
    ...fields,
  } as ActivityAction;
}

test('in the smallest window the table scrolls, not the page', async () => {
  const answers = { getAnalyticsSummary: summary({ content: 1 }), getAnalyticsActions: [action({})] };
  await open(answers, { viewport: { width: 860, height: 720 } });
  // The width means something only once a row is there to take up space.
  await main.reads('.activity tbody tr', /Maya/);
  // Equal widths mean that nothing sticks out of the document sideways.
  await main.page.waitForFunction(() => {
    const { scrollWidth, clientWidth } = document.documentElement;
    return scrollWidth === clientWidth;
  });
});

test('numbers, charts and actions show whom the agents reached', async () => {
  // The answers mix ordinary entries with edge cases: a missing total, a gap in the series, a
  // channel without a name, one without people, and actions lacking a link or a recipient.
  await open({
    getAnalyticsSummary: summary(
      { unique_people: 1234, public_people: 7, public_actions: 9, comments: 5, replies: 4, content: 2 },
      {
        deltas: { unique_people: 1200, public_people: -3, direct_people: 0 },
        hasPriorData: true,
        series: [
          { bucket: '2026-03-05T14:00', method: 'content', people: 9, actions: 9 },
          { bucket: '2026-03-05T14:00', method: 'public', people: 3, actions: 4 },
          { bucket: '2026-03-05T16:00', method: 'email', people: 1, actions: 1 },
        ],
        byChannel: [
          { channel: 'github-twitter', people: 1230, actions: 1 },
          { channel: '', people: 4, actions: 1 },
          { channel: 'x', people: 0, actions: 1 },
        ],
      },
    ),
    getAnalyticsActions: [
      action({ destinationUrl: 'https://there.example', sourceUrl: 'https://source.example' }),
      action({
        type: 'connection_request',
        method: 'dm',
        recipient: '<b>Jo</b>',
        sourceUrl: 'https://source.example',
      }),
      action({ method: 'email', subject: 'Hi' }),
      action({ method: 'content', recipient: '' }),
    ],
  });
  await main.reads('.activity tbody tr', /Maya/);
  // The texts of a card run together: "7▼ 35 comments" is 7 people, 3 fewer than before, and 5
  // comments. A change of 0 and a missing one both read "No change", and the missing direct_people
  // total shows as 0.
  expect(await main.texts('.figures .card')).toEqual([
    'Unique people reached 1,234▲ 1,200Deduplicated within each channel',
    'Engaged publicly 7▼ 35 comments, 4 replies',
    'Contacted directly 0No change0 DMs, 0 emails',
    'Content published 2No changePosts published by your agents',
  ]);
  // The columns count people, not actions, so 2 PM shows 3 and not 4. The hour without data is
  // filled with zeros, and the content entry is not drawn. A channel without a name becomes
  // "Other", and one that reached nobody is dropped.
  expect(await main.texts('.charts tr')).toEqual([
    'TimeComments and repliesDMsEmail',
    'Mar 5, 2:00 PM300',
    'Mar 5, 3:00 PM000',
    'Mar 5, 4:00 PM001',
    'ChannelUnique people',
    'Github Twitter1,230',
    'Other4',
  ]);
  // A subject is put before the content with a colon, and "View" appears only in rows that have a
  // link.
  expect(await main.texts('.activity tbody tr')).toEqual([
    'Mar 5, 2:07 PM Comment / reply ada Maya Hello View',
    'Mar 5, 2:07 PM Connection request <b>Jo</b> Maya Hello View',
    'Mar 5, 2:07 PM Email ada Maya Hi: Hello',
    'Mar 5, 2:07 PM Post Not applicable Maya Hello',
  ]);
  for (const row of [1, 2]) await main.click(`.activity tbody tr:nth-child(${row}) button`);
  // The first row has both links and opens its destination; the second has only a source and falls
  // back to it.
  expect(await main.called('openUrl', 2)).toEqual(['https://there.example', 'https://source.example']);

  expect(await main.texts('.activity [aria-label="Channel"] option')).toEqual([
    'All channels',
    'Github Twitter',
    'Reddit',
  ]);
  // An agent with an empty name is listed as "Agent".
  expect(await main.texts('.activity [aria-label="Agent"] option')).toEqual(['All agents', 'Maya', 'Agent']);
  main.answers.getAnalyticsActions = [];
  await main.page.select('.activity [aria-label="Channel"]', 'reddit');
  await main.reads('.activity .nothing', 'No confirmed activity matches these filters.');
  // Once an agent is chosen the answer never comes, so the checks below hold while the table is
  // still waiting.
  main.answers.getAnalyticsActions = ({ agentId }) => (agentId ? new Promise(() => {}) : []);
  await main.page.select('.activity [aria-label="Agent"]', 'gone');
  // The third request, after the first load and the change of channel. It carries both filters, so
  // choosing an agent has not reset the channel.
  expect((await main.called('getAnalyticsActions', 3)).at(-1)).toEqual({
    range: '24h',
    channel: 'reddit',
    agentId: 'gone',
    limit: 500,
  });

  await period('7 days');
  const filters = { channel: 'reddit', agentId: 'gone' };
  // A new period asks again with the same filters, and the two pickers below must still show them.
  expect((await main.called('getAnalyticsActions', 4)).at(-1)).toMatchObject({ range: '7d', ...filters });
  const chosen = '.activity select';
  expect(await main.page.$$eval(chosen, (all) => all.map((one) => (one as HTMLSelectElement).value))).toEqual(
    Object.values(filters),
  );
});

test('the table offers what does not fit into it, until everything is shown', async () => {
  // One more than the limit of 500 in the first request.
  const all = Array.from({ length: 501 }, (_, place) => action({ recipient: `person ${place}` }));
  await open({
    getAnalyticsSummary: summary({ content: 1 }),
    // Honours the limit, so the last action can arrive only if the page asks again for more.
    getAnalyticsActions: ({ limit }) => all.slice(0, limit),
  });
  await main.click('.activity button::-p-text(Show older activity)');
  // Counting starts at 0, so this is the 501st action. With nothing left to fetch, the button has
  // to go.
  await main.reads('.activity tbody tr:last-child', /person 500/);
  expect(await main.has('.activity > button')).toBe(false);
});

describe('an empty period', () => {
  // A draft does not count as an agent, which is why the first row is told to start. The flag
  // older says whether there are actions outside the empty period, and so separates the other two
  // cases.
  test.each([
    {
      name: 'without agents',
      agents: [agent('half', { isDraft: true })],
      older: true,
      title: 'Start reaching people',
    },
    { name: 'after earlier ones', agents: [maya], older: true, title: 'No outreach in this period' },
    { name: 'before anything', agents: [maya], older: false, title: 'Your first results will show here' },
  ])('$name says what to do next', async ({ agents, older, title }) => {
    await open(
      {
        // Only the whole time has content. Each shorter period is empty, whichever one is open at
        // first.
        getAnalyticsSummary: ({ range }) => summary({ content: range === 'all' ? 1 : 0 }, { range }),
        getAnalyticsActions: older ? [action({})] : [],
      },
      { agents },
    );
    await main.reads('#runs-dashboard .notice h2', title);
    await main.click('#runs-dashboard .notice button');
    // The button leads to all time when earlier results exist, and otherwise to the tab with the
    // agents.
    if (title.startsWith('No outreach')) {
      await main.reads('.figures .card:last-child .badge', 'All available');
      await main.reads('#runs-dashboard [aria-selected=true]', 'All time');
    } else {
      await main.page.waitForSelector('#tab-dashboard:not([hidden])');
    }
  });
});

test('data that cannot be read is not shown as "none"', async () => {
  // A function, so each call gets its own rejection and a retry fails as well until the answer is
  // replaced.
  const broken = () => Promise.reject(new Error('The record is broken'));
  await open({ getAnalyticsSummary: broken, getAnalyticsActions: broken });
  await main.reads('#runs-dashboard .notice p', 'What your agents did could not be read.');
  // The two answers are repaired one at a time: the summary has to be readable before the notice
  // of the table can show up, and each retry button then loads its own part.
  main.answers.getAnalyticsSummary = summary({ content: 1 });
  await main.click('#runs-dashboard .notice button');
  await main.reads('.activity .notice p', 'The activity could not be read.');
  main.answers.getAnalyticsActions = [action({})];
  await main.click('.activity .notice button');
  await main.reads('.activity tbody tr', /Maya/);
});

test('if several periods are chosen quickly, the last one is shown, whichever answer comes last', async () => {
  // Keeps the resolve function of each request by its period, so the test can answer them in
  // whatever order it wants.
  const answers = new Map<string | undefined, () => void>();
  const people = { '30d': 30, '7d': 7 } as Record<string, number>;
  const getAnalyticsSummary: Answers['getAnalyticsSummary'] = ({ range = '24h' }) =>
    new Promise((resolve) => {
      // The number of people tells the periods apart: 30 and 7 for the longer ones, 1 for the day
      // shown at first.
      const byChannel = [{ channel: 'x', people: people[range] ?? 1, actions: 1 }];
      answers.set(range, () => resolve(summary({ content: 1 }, { byChannel })));
    });
  await open({ getAnalyticsSummary }, { reducedMotion: false });
  // The request must have been made before its answer is looked up; otherwise the optional call
  // would quietly do nothing.
  await main.called('getAnalyticsSummary');
  answers.get('24h')?.();
  await main.reads('.charts tbody td', '1');
  await period('7 days');
  await period('30 days');
  await main.called('getAnalyticsSummary', 3);
  // The newer request is answered first, so the older one for 7 days comes late and must not
  // replace what is shown.
  answers.get('30d')?.();
  await main.reads('.charts tbody td', '30');
  answers.get('7d')?.();
  await main.page.evaluate(() => tarvo.openDataDir()); // this is answered after the other request
  // The page must be idle and still show 30; a late 7 would appear here.
  await main.reads('.period[aria-busy=false] .charts tbody td', '30');

  // An error while the chart is animated makes the test fail at its end.
  await main.page.hover('.charts section:last-child canvas');
  // The second callback runs only after the first frame has been drawn, so the chart has had time
  // to react to the pointer.
  await main.page.evaluate(
    () => new Promise((seen) => requestAnimationFrame(() => requestAnimationFrame(seen))),
  );
});

test('many actions at once cause only one update, and only while the tab is visible', async () => {
  await open({ getAnalyticsSummary: summary({ content: 1 }) }, { clock: 0 });
  await main.called('getAnalyticsSummary');
  // The cast allows a message with just the fields that this test needs.
  const act = (type: string) => main.send('action', { agentId: 'maya', type, query: '' } as never);
  // Each action starts the wait of 350 ms anew. Three rounds of 349 ms make 1047 ms, yet no second
  // request is due until one more millisecond passes without an action.
  for (let count = 0; count < 3; count++) {
    await act('reply');
    await main.pass(349);
  }
  expect(main.count('getAnalyticsSummary')).toBe(1);
  await main.pass(1);
  await main.called('getAnalyticsSummary', 2);
  await act('research');
  await main.pass(350);
  await main.click('nav button::-p-text(Agents)');
  await act('reply');
  await main.pass(350);
  // Still two: neither the research action on the visible tab nor the reply after leaving it may
  // cause a request.
  expect(main.count('getAnalyticsSummary')).toBe(2);
});

describe('the export', () => {
  const FIELDS = ['Dataset', 'Period', 'Channel', 'Agent', 'Fields'];
  // Finds a picker by the place of its label in FIELDS. The list counts from 0 and nth-of-type
  // from 1, hence the addition; the order itself is checked against the dialog in the test below.
  const select = (field: string, value: string) =>
    main.page.select(`.export .field:nth-of-type(${FIELDS.indexOf(field) + 1}) select`, value);
  const SAVE = '#analytics-export-modal .primary';

  test('uses the chosen options, and stays open until the file is saved', async () => {
    await open({
      getAnalyticsExportCount: { count: 1200 },
      exportAnalyticsCsv: { ok: false, canceled: true },
    });
    // Chosen before the dialog opens, because the export has to take over the period of the tab.
    await period('7 days');
    await main.click('#tab-runs .tab-header button');
    await main.reads('#analytics-export-modal .aside', '1,200 rows');
    expect(await main.texts('.export .field > span')).toEqual(FIELDS);
    await main.reads('.export .banner', /recipient identities/);
    await select('Fields', 'metadata');
    // The warning about recipients goes away when only metadata is exported.
    await main.gone('.export .banner');
    await select('Fields', 'custom');
    expect(await main.texts('.export .check')).toEqual(['Occurred at', 'Content']);
    await main.click('.export .check:nth-of-type(1) input');
    // One column is still checked here, so saving is possible; without a column it is not.
    await main.page.waitForSelector(`${SAVE}:enabled`);
    await main.click('.export .check:nth-of-type(2) input');
    await main.page.waitForSelector(`${SAVE}:disabled`);
    await select('Dataset', 'runs');
    await select('Channel', 'reddit');
    // Changing the dataset brings its own columns, checked again, although those of the former
    // dataset had all been cleared.
    expect(await main.texts('.export .check:has(:checked)')).toEqual(['Run ID']);

    await main.click(`${SAVE}:enabled`);
    await main.called('exportAnalyticsCsv');
    // A cancelled export leaves the dialog open and the button usable for another try.
    await main.reads(`${SAVE}:enabled`, 'Save CSV');
    // A call that fails outright shows its message in a toast and also keeps the dialog open for
    // the next attempt.
    main.answers.exportAnalyticsCsv = () => Promise.reject(new Error('The disk is full.'));
    await main.click(SAVE);
    await main.reads('.toast', /The disk is full\./);
    main.answers.exportAnalyticsCsv = { ok: true, path: '/a.csv', count: 1200 };
    await main.click(`${SAVE}:enabled`);
    await main.reads('.toast', 'Exported 1,200 rows.');
    expect(await main.has('#analytics-export-modal')).toBe(false);
    // The last attempt still has all choices. Columns go out by id and not by label, and null
    // stands for all agents.
    expect((await main.called('exportAnalyticsCsv')).at(-1)).toEqual({
      dataset: 'runs',
      range: '7d',
      channel: 'reddit',
      agentId: null,
      preset: 'custom',
      fields: ['run_id'],
    });
  });

  test('asks where to save, and before it replaces a file', async () => {
    const exists = { ok: false, reason: 'exists', error: '"a.csv" exists already.' } as const;
    await open({
      // Refuses a missing folder first, then a file that exists unless replacing was confirmed. A
      // path of null means that the user gave up, and is accepted.
      answerSavePath: ({ path, replace }) => {
        if (path === '/gone/a.csv') return { ok: false, error: 'There is no folder "/gone".' };
        return replace || path === null ? { ok: true } : exists;
      },
    });
    const ask = () => main.send('choose-save-path', { title: 'Export Agent Runs', path: '/home/a.csv' });
    await ask();
    // Only the name is selected, without folder and ending, so typing at once replaces just that
    // part.
    expect(await main.page.evaluate(() => getSelection()?.toString())).toBe('a');
    await main.page.locator('#save-path').fill('/gone/a.csv');
    await main.page.keyboard.press('Enter');
    await main.reads('#save-modal .error', 'There is no folder "/gone".');
    // The dialog has stayed open after the error, so another path can be given in the same field.
    await main.page.locator('#save-path').fill('/home/a.csv');
    await main.page.keyboard.press('Enter');
    await main.reads('.question .modal-body', '"a.csv" exists already. Replace it?');
    await main.click('.question .danger');
    await main.gone('#save-modal');
    // A second question replaces the first, and has its own answer.
    await ask();
    await ask();
    await main.page.keyboard.press('Escape');
    // The first two answers were the refused folder and the existing file. The confirmed
    // replacement follows, and then a single null from Escape.
    expect((await main.called('answerSavePath', 4)).slice(2)).toEqual([
      { path: '/home/a.csv', replace: true },
      { path: null },
    ]);
  });
});

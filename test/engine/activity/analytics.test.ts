/*
 * Checks the activity record, which gathers actions from agents' logs, the outreach database and a
 * module that lists sent e-mails, and serves them as lists, summaries and CSV exports. The tests
 * fill these sources, then call the service's handlers through ask. Asking also gathers, so
 * entries appear without a call to persistAgentActivity. The same sources are therefore read many
 * times, and no action may be recorded twice.
 */
import { existsSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ActivityOptions, createActivity } from '../../../src/engine/activity/activity.ts';
import { beginOfRange, bucketFor } from '../../../src/engine/activity/analytics.ts';
import {
  type Agent,
  type AnswerOf,
  type Channel,
  DAY,
  type Handler,
  HOUR,
  type PayloadOf,
  type StateLogEntry,
} from '../../../src/shared/shared.ts';
import { writeJson } from '../../../src/store/store.ts';
import { temporaryOutreach } from '../../outreach/temporary.ts';
import { testHost } from '../../shell/host.ts';

/**
 * The author of the parent is the recipient of the reply: 'u/Bob' becomes the key 'bob' in the
 * recorded action.
 */
const REPLY: StateLogEntry = {
  type: 'reply',
  at: '2026-03-01T09:00:00.000Z',
  reply: 'Try this',
  subreddit: 'SaaS',
  url: 'https://reddit.com/1',
  thread: [{ role: 'parent', author: 'u/Bob', text: 'How?' }],
};

const ANN: Partial<Agent> = { id: 'ann', platform: 'reddit-reply', personaName: 'Ann' };

/**
 * Builds a service for the given agents. The host and the outreach database share one folder, and
 * the service is closed when the test ends. Options are applied last, so a test can replace the
 * source of sent e-mails.
 */
function activity(agents: Partial<Agent>[], options: Partial<ActivityOptions> = {}) {
  const { host, store, userDataDir } = testHost();
  store.saveAgents(agents as Agent[]);
  const outreach = temporaryOutreach(userDataDir);
  const service = createActivity(host, { outreach, ...options });
  onTestFinished(service.close);
  return {
    service,
    host,
    store,
    outreach,
    userDataDir,
    /** Replaces the log in an agent's state file. */
    log({ id = '', platform }: Partial<Agent>, ...entries: StateLogEntry[]) {
      writeJson(store.getStateFile(id, platform), { date: '2026-03-01', log: entries });
    },
    // Because this is async, a handler that throws at once also gives a rejected promise, which
    // the tests with rejects need.
    async ask<C extends Channel>(channel: C, payload?: PayloadOf<C>): Promise<AnswerOf<C>> {
      const handler = service.handlers[channel] as Handler<C>;
      return handler(payload as PayloadOf<C>, { via: 'app' });
    },
  };
}

test("actions in agents' logs are recorded once, however often the logs are read, and outlive the agents' state", async () => {
  const { log, ask, service } = activity([ANN]);
  // The second entry is a trial and must not be recorded, so only one action is expected.
  log(ANN, REPLY, { ...REPLY, url: 'https://reddit.com/trial', isTrial: true });
  // The last argument is the earliest time that belongs to the run. The action happened exactly
  // then, so it gets 'run-1'.
  service.persistAgentActivity(ANN as Agent, 'run-1', Date.parse(REPLY.at));
  const range = { range: 'all' } as const;
  const first = await ask('get-analytics-actions', range);
  expect(first).toMatchObject([
    { agentName: 'Ann', type: 'comment', recipientKey: 'bob', runId: 'run-1', content: 'Try this' },
  ]);

  const next = { ...REPLY, url: 'https://reddit.com/2', at: '2026-03-02T09:00:00.000Z' };
  // This replaces the log, so from here on the first action exists only in the record.
  log(ANN, next);
  // The run begins one millisecond after the action, which therefore gets no run id.
  service.persistAgentActivity(ANN as Agent, 'run-2', Date.parse(next.at) + 1);
  expect(await ask('get-analytics-actions', range)).toMatchObject([
    { ts: Date.parse(next.at), runId: '' },
    first[0],
  ]);
  // An unknown data set is counted as actions, of which there are two.
  expect(await ask('get-analytics-export-count', { ...range, dataset: 'none' as 'logs' })).toEqual({
    count: 2,
  });
});

test('messages are recorded as they were sent, drafts are not', async () => {
  const agents: Partial<Agent>[] = [
    { id: 'dm', platform: 'instagram-dm', personaName: 'Dee' },
    { id: 'in', platform: 'linkedin-outreach' },
  ];
  const { log, ask, outreach } = activity(agents);
  log(agents[0], { type: 'dm-draft', at: REPLY.at, draft: 'Draft' });
  const { insertDraft, setStatus } = outreach;
  const draft = { draft: 'Hi', sourceUrl: 'https://example.com' };
  // This message is never marked as sent, so it must not appear among the actions.
  insertDraft({ ...draft, agentId: 'dm', handle: 'waiting', platform: 'instagram-dm', accountKey: 'shop' });
  const sent = [
    insertDraft({ ...draft, agentId: 'dm', handle: 'Alice', platform: 'instagram-dm', accountKey: 'shop' }),
    insertDraft({
      ...draft,
      agentId: 'in',
      handle: 'jane-doe',
      platform: 'linkedin-outreach',
      actionType: 'connection_request',
    }),
    insertDraft({ ...draft, agentId: 'gone', handle: 'Eve', platform: 'reddit-dm', actionType: 'dm_reply' }),
  ];
  // The final text differs from the draft 'Hi', which shows that the text actually sent is
  // recorded.
  for (const id of sent) setStatus(id, 'sent', { finalText: `Final ${id}` });

  const actions = () => ask('get-analytics-actions', { range: 'all' });
  const byId = Object.fromEntries((await actions()).map((action) => [action.sourceId, action]));
  // JavaScript lists whole-number keys in ascending order, so this compares the ids whatever the
  // order of the actions.
  expect(Object.keys(byId)).toEqual(sent.map(String));
  expect(byId[sent[0]]).toMatchObject({
    agentName: 'Dee',
    channel: 'instagram',
    method: 'dm',
    type: 'direct_message',
    recipient: 'alice',
    content: `Final ${sent[0]}`,
    status: 'sent',
    sourceUrl: 'https://example.com',
  });
  expect(byId[sent[1]]).toMatchObject({
    type: 'connection_request',
    recipient: 'jane-doe',
    agentName: 'Agent',
  });
  // The agent 'gone' was never saved, and 'in' has no persona name. Both are shown as 'Agent'.
  expect(byId[sent[2]]).toMatchObject({ type: 'dm_reply', platform: 'reddit-dm', agentName: 'Agent' });

  // The message was already recorded. Its new address must reach the existing action and not
  // create a fourth one.
  setStatus(sent[0], 'sent', { conversationUrl: 'https://instagram.com/direct/1' });
  const after = await actions();
  expect(after).toHaveLength(3);
  expect(after.find(({ sourceId }) => sourceId === String(sent[0]))?.destinationUrl).toBe(
    'https://instagram.com/direct/1',
  );
});

test('e-mails come from the database that sends them, and a source that fails does not hide the others', async () => {
  const sentEmails = new URL('./sent-emails.ts', import.meta.url).href;
  const { log, ask, store } = activity([{ id: 'broken', platform: 'twitter-reply' }, ANN], { sentEmails });
  // The log is a text where a list is expected, so reading this agent fails. Ann's reply and the
  // e-mails must still be found.
  writeJson(store.getStateFile('broken', 'twitter-reply'), { log: 'none' });
  log(ANN, REPLY);
  expect(await ask('get-analytics-actions', { range: 'all' })).toMatchObject([
    { type: 'follow_up_email', recipient: 'Jo', recipientKey: 'p1', sourceId: 'e2' },
    {
      type: 'email',
      recipient: 'Jo@Acme.com',
      recipientKey: 'jo@acme.com',
      channel: 'email',
      subject: 'Your pots',
    },
    { agentId: 'ann' },
  ]);

  // If the module cannot be loaded, the e-mails are missing, but the other actions are still
  // listed.
  const without = activity([ANN], { sentEmails: new URL('./missing.ts', import.meta.url).href });
  without.log(ANN, REPLY);
  expect(await without.ask('get-analytics-actions', { range: 'all' })).toHaveLength(1);
});

test('a record that cannot be opened makes its page fail, but not the run, and is tried again', async () => {
  const { log, ask, service, userDataDir } = activity([ANN]);
  log(ANN, REPLY);
  const file = join(userDataDir, 'activity.db');
  // A folder in place of the database file makes opening fail. persistAgentActivity must not throw
  // then, as it is part of a run, while the page gets the error. Once the folder is gone, the next
  // question opens the database as usual.
  mkdirSync(file);
  service.persistAgentActivity(ANN as Agent, 'run-1', 0);
  await expect(ask('get-analytics-summary', {})).rejects.toThrow();
  rmdirSync(file);
  expect(await ask('get-analytics-actions', { range: 'all' })).toHaveLength(1);
});

test('a record that is damaged while the application runs is put aside, and a new one is created', async () => {
  // The warning is caught here, so that it can be compared below and is not printed.
  const told = vi.spyOn(process, 'emitWarning').mockReturnValue();
  const { log, ask, service, userDataDir } = activity([ANN]);
  log(ANN, REPLY);
  for (let look = 0; look < 3; look++) await ask('get-analytics-actions', { range: 'all' });
  const file = join(userDataDir, 'activity.db');
  // Moves all changes from SQLite's write-ahead log into the main file. Without this, intact pages
  // could still be read from that log after the file is overwritten.
  service.getDb().exec('PRAGMA wal_checkpoint(TRUNCATE)');
  writeFileSync(file, readFileSync(file).fill('?'));
  // The request that meets the damage fails and causes the single warning. The next one works with
  // a new record, filled again from the agent's state file.
  await expect(ask('get-analytics-summary', { range: 'all' })).rejects.toThrow();
  expect(told.mock.calls).toEqual([[expect.stringContaining(`${file} is damaged.`), 'UnreadableFile']]);
  expect(await ask('get-analytics-actions', { range: 'all' }), 'as far as the state tells').toHaveLength(1);
});

test('a long history is copied completely', async () => {
  const { log, ask } = activity([ANN]);
  // The time is the same for all entries, and only the URL tells them apart. A copy that stopped
  // after a full batch would give a smaller count.
  const entries = Array.from({ length: 1234 }, (_, i) => ({ ...REPLY, url: `https://reddit.com/${i}` }));
  log(ANN, ...entries);
  expect(await ask('get-analytics-export-count', { range: 'all', dataset: 'actions' })).toEqual({
    count: 1234,
  });
});

test('the summary covers the chosen period, in intervals of suitable length', async () => {
  const { log, ask } = activity([ANN]);
  expect(await ask('get-analytics-summary', {})).toMatchObject({
    range: '24h',
    series: [],
    deltas: { dms: 0 },
  });
  const daysAgo = (days: number) => new Date(Date.now() - days * DAY).toISOString();
  // One action is about 14 minutes old, the other 100 days. Six hours and seven days cover only
  // the first. Over the whole time the distance is more than 90 days, so the two actions fall into
  // two separate weeks.
  log(ANN, { ...REPLY, at: daysAgo(0.01) }, { ...REPLY, at: daysAgo(100) });
  const buckets = async (range: '6h' | '7d' | 'all') =>
    (await ask('get-analytics-summary', { range })).series.map(({ bucket }) => bucket);
  expect(await buckets('6h')).toEqual([expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:00$/)]);
  expect(await buckets('7d')).toEqual([expect.stringMatching(/^\d{4}-\d\d-\d\d$/)]);
  expect(await buckets('all')).toHaveLength(2);
  expect(await buckets('all')).toEqual(Array(2).fill(expect.stringMatching(/^\d{4}-W\d\d$/)));
});

// Over the whole time, 90 days are still shown by day, 91 by week and 366 by month. An undefined
// length stands for a period that begins at 0, which applies to '90d' as well as to 'all'.
test.each([
  ['6h', 0, 'hour', 6 * HOUR],
  ['24h', 0, 'hour', DAY],
  ['30d', 0, 'day', 30 * DAY],
  ['90d', 0, 'day', undefined],
  ['all', 0, 'day', undefined],
  ['all', 90 * DAY, 'day', undefined],
  ['all', 91 * DAY, 'week', undefined],
  ['all', 366 * DAY, 'month', undefined],
])('%s with a first action %d ms ago: by %s', (range, age, bucket, length) => {
  const now = Date.now();
  // An age of 0 is passed on as 0, which means that there is no first action. Any other age
  // becomes a point in time.
  expect(bucketFor(range, age && now - age, now)).toBe(bucket);
  expect(beginOfRange(range, now)).toBe(length ? now - length : 0);
});

test('the user chooses where to save an export, or cancels it', async () => {
  const { service, ask, userDataDir, host } = activity([]);
  const chooseSavePath = vi.mocked(host.chooseSavePath);
  const owner = { runId: 'r', agentId: 'a', agentName: 'Ann', platform: 'twitter-reply', channel: 'x' };
  // This entry is one millisecond older than the next, so it comes last in the file. Its text
  // would be a formula in a spreadsheet and gets an apostrophe in front.
  service.recordRunLog({ ...owner, level: 'info', message: '=1+1', ts: Date.now() - 1 });
  service.recordRunLog({ ...owner, level: 'warn', message: 'Last', ts: Date.now() });
  const wanted = { dataset: 'logs', range: '7d', channel: 'x', preset: 'custom' } as const;

  expect(await ask('export-analytics-csv', { ...wanted, fields: [] })).toEqual({
    ok: false,
    error: 'Choose at least one field',
  });
  // The fields are checked first, so nobody is asked for a place to save an export that cannot be
  // made.
  expect(chooseSavePath).not.toHaveBeenCalled();

  const fields = ['message', 'severity'];
  // No path has been set for the host yet, and an export without a path counts as cancelled.
  expect(await ask('export-analytics-csv', { ...wanted, fields })).toEqual({ ok: false, canceled: true });
  const [{ title, defaultPath }] = chooseSavePath.mock.calls[0];
  expect(title).toBe('Export Detailed Run Logs');
  expect(defaultPath).toMatch(/[\\/]tarvo-detailed-run-logs-x-7d-\d{4}-\d\d-\d\d\.csv$/);

  const path = join(userDataDir, 'logs.csv');
  chooseSavePath.mockResolvedValue(path);
  expect(await ask('export-analytics-csv', { ...wanted, fields })).toEqual({ ok: true, path, count: 2 });
  // The severity comes first although the message was asked for first. The mark at the beginning
  // lets Excel read the file as UTF-8.
  expect(readFileSync(path, 'utf8')).toBe(
    "\ufeffSeverity,Operational message\r\nwarn,Last\r\ninfo,'=1+1\r\n",
  );

  chooseSavePath.mockResolvedValue(join(userDataDir, 'no folder', 'logs.csv'));
  // An error while writing reaches the caller and is not reported as a cancelled export.
  await expect(ask('export-analytics-csv', { ...wanted, fields })).rejects.toThrow('ENOENT');
  expect(existsSync(path)).toBe(true);
});

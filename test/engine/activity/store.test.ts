/*
 * Exercises the activity store through a real SQLite file in a temporary folder, with a fresh
 * store for each test. Actions go in through recordMany, and runs through beginRun, finishRun and
 * recordRunLog. The tests then read them back through the lists, counts, filter options and
 * summary. Times are small numbers where order alone matters, and local dates where periods are
 * formed. One test passes the store's database to the message search, and the last one opens a
 * file with an older table layout.
 */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { createSearch } from '../../../src/engine/activity/search.ts';
import type { RunEnd, RunStart } from '../../../src/engine/engine.ts';
import { type Agent, DAY, HOUR } from '../../../src/shared/shared.ts';
import { temporaryFolder } from '../../store/temporary.ts';
import { action, temporaryActivity } from './temporary.ts';

test('a repeated action updates its row, and never empties it', () => {
  const { recordMany, listActions } = temporaryActivity();
  const first = action({ platform: 'reddit-reply', runId: 'r1', model: 'm1', subject: 'Pots', ts: 5 });
  const trial = action({ isTrial: true });
  // Three actions go in but two are counted, because the trial adds no row.
  expect(recordMany([first, trial, action({ postUrl: 'https://x.com/2', ts: 6 })])).toBe(2);
  // An action needs a usable time: NaN and 0 are skipped without an error and are not counted.
  expect(recordMany([action({ ts: Number.NaN }), action({ ts: 0 })])).toBe(0);
  expect(recordMany([])).toBe(0);

  // The same action again, with some values missing and others changed. The undefined runId and
  // the empty content must not erase what is stored. The new agent name replaces the old one,
  // while the model stays "m1".
  recordMany([{ ...first, runId: undefined, content: '', agentName: 'Anna', model: 'm2', status: 'sent' }]);
  expect(listActions()).toHaveLength(2);
  // The list is newest first, so the action with time 5 comes after the one with time 6. Its type
  // was given as "reply" and is read back as "comment", since the platform is Reddit.
  expect(listActions()[1]).toEqual({
    id: 1,
    sourceId: '',
    agentId: 'a',
    agentName: 'Anna',
    platform: 'reddit-reply',
    channel: 'x',
    method: 'public',
    type: 'comment',
    recipient: '@Jane',
    recipientKey: 'jane',
    content: 'Nice pots',
    subject: 'Pots',
    sourceUrl: '',
    destinationUrl: 'https://x.com/1',
    status: 'sent',
    ts: 5,
    runId: 'r1',
    handle: '',
    model: 'm1',
    isTrial: false,
    repliedToUser: '@Jane',
    repliedToUrl: '',
    postUrl: 'https://x.com/1',
  });
});

test('after a write only the latest messages are compared again, but all of them when an agent was renamed', () => {
  const asked: (string | undefined)[] = [];
  let version = 1;
  const search = createSearch(temporaryActivity().getDb, {
    messages: {
      // Each read gives a higher number, so to every search the message database looks changed
      // since the last one.
      getDb: () => ({ get: <Row>() => version++ as Row }),
      listSentForAnalytics(since) {
        asked.push(since);
        return [];
      },
    },
  });
  // The second search has the same name as the first and may ask for recent messages alone. The
  // third has a new name, which can affect old messages too, so it must ask without a start time.
  for (const personaName of ['Ann', 'Ann', 'Anna']) {
    expect([...search([{ agent: { id: 'a', platform: 'twitter-dm', personaName } as Agent }])]).toEqual([]);
  }
  expect(asked).toEqual([undefined, expect.stringMatching(/^\d{4}-.*Z$/), undefined]);
});

test('of a deleted agent, the people whom it reached are counted and no longer named', () => {
  const { recordMany, forgetAgent, summary, listActions } = temporaryActivity();
  const to = (name: string, ts: number, agentId = 'a') =>
    action({ agentId, ts, recipient: name, recipientKey: name, postUrl: `https://x.com/${name}/${ts}` });
  recordMany([to('jo', 1), to('jo', 2), to('kim', 3), to('lee', 4), to('lee', 5, 'b')]);
  forgetAgent('a');
  // Lee was reached by both agents and still counts as one person after one of them is forgotten:
  // jo, kim and lee make 3.
  expect(summary().totals).toMatchObject({ unique_people: 3, replies: 5 });
  // Searching the whole JSON text also covers the post addresses, which contain the names. Lee
  // remains because of the row of agent "b".
  expect(new Set(JSON.stringify(listActions()).match(/jo|kim|lee/g))).toEqual(new Set(['lee']));
});

test('actions differ by agent, time, type and subject', () => {
  const { recordMany, count } = temporaryActivity();
  // With an empty postUrl, the other values have to tell the actions apart.
  const at = { ts: 5, postUrl: '' };
  recordMany([
    action(at),
    action({ ...at, agentId: 'b' }),
    action({ ...at, ts: 6 }),
    action({ ...at, type: 'comment' }),
    action({ ...at, content: 'Other' }),
    action({ ...at, targetUrl: 'https://x.com/9' }),
    action({ ...at, repliedToUrl: 'https://x.com/9' }), // the same as the first
    action({ ...at, dedupKey: 'outreach:1' }),
    action({ ...at, dedupKey: 'outreach:1', ts: 7 }),
  ]);
  // Nine actions give seven rows. The one that differs in repliedToUrl falls together with the
  // first, and the two with the key "outreach:1" are one row although their times differ.
  expect(count('actions')).toBe(7);
});

test('a batch with an invalid row writes nothing', () => {
  const { recordMany, count } = temporaryActivity();
  // The second content is an object, which cannot be stored as text. The valid action before it
  // must disappear as well, so the batch is written as a whole or not at all.
  expect(() => recordMany([action(), action({ content: {} as string })])).toThrow();
  expect(count('actions')).toBe(0);
});

test('a run is recorded from its start, and values that it never reached stay empty', () => {
  const { beginRun, finishRun, recordRunLog, listAgentRuns, listRunLogs, count } = temporaryActivity();
  const owner = { agentId: 'a', agentName: 'Ann', platform: 'twitter-reply', channel: 'x' };
  const start: RunStart = { ...owner, runId: 'r1', triggerType: 'manual', startedAt: 1000 };
  const end: RunEnd = {
    runId: 'r1',
    endedAt: 3000,
    durationMs: 2000,
    outcome: 'completed',
    posts: 0,
    publicActions: 2,
    directActions: 0,
    draftsCreated: 0,
    yieldScraped: null,
    yieldFiltered: null,
    error: null,
  };
  beginRun(start);
  beginRun({ ...start, runId: 'killed', startedAt: 2000 });
  finishRun(end);
  // The end of an unknown run is ignored: it neither throws nor adds a row to the list below.
  finishRun({ ...end, runId: 'never begun' });
  recordRunLog({ ...owner, runId: 'killed', level: 'info', message: 'Looking', ts: 2500 });

  // The run that never ended stays "running" with 0 posts. Its yields are null, which keeps "not
  // measured" apart from a measured zero.
  expect(listAgentRuns()).toMatchObject([
    { run_id: 'killed', outcome: 'running', ended_at: null, posts: 0, yield_scraped: null },
    { run_id: 'r1', outcome: 'completed', trigger_type: 'manual', public_actions: 2, yield_scraped: null },
  ]);
  expect(listRunLogs({ agentId: 'a' })).toMatchObject([
    { run_id: 'killed', level: 'info', message: 'Looking' },
  ]);
  // The start of a period is included and its end is not: the run from 1000 counts, the one from
  // 2000 does not.
  expect(count('runs', { sinceTs: 1000, beforeTs: 2000 })).toBe(1);

  // Beginning a run again under the same id resets its row, so the outcome and end time from
  // before are gone.
  beginRun({ ...start, triggerType: 'scheduled' });
  expect(listAgentRuns({ beforeTs: 2000 })).toMatchObject([{ outcome: 'running', ended_at: null }]);
  // Null is a valid value for "error", but leaving the field out is refused by name.
  const { error: _missing, ...incomplete } = end;
  expect(() => finishRun(incomplete as RunEnd)).toThrow('"error" is missing.');
});

test('lists are filtered, newest first, and limited to the requested length', () => {
  const { recordMany, listActions, count, getDb } = temporaryActivity();
  recordMany([
    action({ ts: 10, agentId: 'b', channel: 'reddit' }),
    action({ ts: 20, agentId: 'b' }),
    action({ ts: 30 }),
    action({ ts: 40, status: 'pending' as 'sent' }),
  ]);
  const times = (filters: Parameters<typeof listActions>[0]) => listActions(filters).map(({ ts }) => ts);
  // The action with the status "pending" is the newest, yet it is not listed.
  expect(times({})).toEqual([30, 20, 10]);
  expect(times({ sinceTs: 20, beforeTs: 30 })).toEqual([20]);
  expect(times({ agentId: 'b', channel: 'x' })).toEqual([20]);
  // An empty string, null and 0 mean that no filter is set, so the result equals that of an empty
  // filter.
  expect(times({ agentId: '', channel: null, beforeTs: 0 })).toEqual([30, 20, 10]);
  expect(count('actions', { agentId: 'b' })).toBe(2);

  // Writes 6000 rows directly in SQL, more than the default length of a list, to reach its limits.
  getDb().run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 6000)
     INSERT INTO activity (dedup_key, agent_id, platform, type, ts) SELECT i, 'c', 'twitter', 'post', i FROM n`,
  );
  const lengths = [undefined, 0, Number.NaN, -1, -7, 2.5, 5500, Infinity].map(
    (limit) => listActions({ agentId: 'c', limit }).length,
  );
  // No limit, 0 and NaN give the default of 5000, while -1 and Infinity give all 6000 rows.
  // Another negative number is raised to 1, 2.5 is cut to 2, and a limit above the default is
  // respected.
  expect(lengths).toEqual([5000, 5000, 5000, 6000, 1, 2, 5500, 6000]);
});

test('the filters offer every channel and agent that ever occurred', () => {
  const { recordMany, beginRun, filterOptions, oldestActionTs } = temporaryActivity();
  expect(oldestActionTs()).toBe(0);
  recordMany([
    action({ ts: 10, agentId: 'z', status: 'pending' as 'sent', channel: 'linkedin' }),
    action({ ts: 20, agentName: 'Ann' }),
    action({ ts: 30, agentName: 'Bea' }),
  ]);
  beginRun({
    runId: 'r',
    agentId: 'b',
    agentName: 'Al',
    platform: 'facebook',
    channel: 'facebook',
    triggerType: 'manual',
    startedAt: 1,
  });
  // Unlike the list of actions, the options include the pending action's channel and agent, and an
  // agent known from a run alone. Agent "a" appears once, under its latest name, and the agents
  // are sorted by name.
  expect(filterOptions()).toEqual({
    channels: ['facebook', 'linkedin', 'x'],
    agents: [
      { agent_id: 'b', name: 'Al' },
      { agent_id: 'z', name: 'Ann' },
      { agent_id: 'a', name: 'Bea' },
    ],
  });
  // The pending action at 10 is passed over, so the oldest time is 20.
  expect(oldestActionTs()).toBe(20);
});

test('a summary counts people once per channel, and compares with the previous period', () => {
  const { recordMany, summary } = temporaryActivity();
  // Months count from 0, so this is 5 March, 12:30 local time. The hour labels below are local as
  // well.
  const now = new Date(2026, 2, 5, 12, 30).getTime();
  const jane = { recipientKey: 'jane' };
  recordMany([
    action({ ts: now, ...jane }),
    action({ ts: now - 1, ...jane, type: 'Photo-Comment' }),
    action({ ts: now - 2, ...jane, method: 'dm' }),
    action({ ts: now - 3, ...jane, channel: 'reddit', platform: 'reddit-reply' }),
    action({
      ts: now - 2 * HOUR,
      recipientKey: 'jo@acme.com',
      channel: 'email',
      method: 'email',
      type: 'email',
    }),
    action({ ts: now - 4, recipientKey: '', method: 'content', type: 'post' }),
    action({ ts: now - 5, recipientKey: '' }),
    action({ ts: now - DAY - 1, ...jane }),
    action({ ts: now - DAY - 2, recipientKey: 'bob', type: 'comment' }),
    action({ ts: now - 2 * DAY - 2, recipientKey: 'long ago' }),
  ]);

  // The end is excluded, so now + 1 is needed to include the action at "now". The previous period
  // has the same length and therefore starts at now - 2 * DAY - 1, one millisecond after the
  // action for "long ago".
  const day = summary({ sinceTs: now - DAY, beforeTs: now + 1, bucket: 'hour' });
  // Jane counts once on X and once on Reddit, and Jo makes three. Jane was reached both publicly
  // and by message, so the public and direct counts overlap and add up to more than 3. The
  // comments are "Photo-Comment" and the Reddit reply. Actions without a recipient key count as
  // actions, but not as people.
  expect(day.totals).toEqual({
    unique_people: 3,
    public_people: 2,
    direct_people: 2,
    public_actions: 4,
    comments: 2,
    replies: 2,
    dms: 1,
    emails: 1,
    content: 1,
  });
  // The previous period holds Jane's reply and Bob's comment: 3 people minus 2 gives 1, and 2
  // public people minus 2 gives 0.
  expect(day.deltas).toMatchObject({ unique_people: 1, public_people: 0, comments: 1, replies: 1, dms: 1 });
  expect(day.hasPriorData).toBe(true);
  // Hours without actions are left out, so nothing stands for 11:00.
  expect(day.series).toEqual([
    { bucket: '2026-03-05T10:00', method: 'email', people: 1, actions: 1 },
    { bucket: '2026-03-05T12:00', method: 'content', people: 0, actions: 1 },
    { bucket: '2026-03-05T12:00', method: 'dm', people: 1, actions: 1 },
    { bucket: '2026-03-05T12:00', method: 'public', people: 2, actions: 4 },
  ]);
  expect(day.byChannel).toEqual([
    { channel: 'x', people: 1, actions: 5 },
    { channel: 'email', people: 1, actions: 1 },
    { channel: 'reddit', people: 1, actions: 1 },
  ]);

  // Without a start there is no previous period to compare with, so the deltas are empty rather
  // than zero.
  const ever = summary({ beforeTs: now + 1 });
  expect(ever).toMatchObject({ deltas: {}, hasPriorData: false, totals: { unique_people: 5 } });

  // With an empty previous period the comparison is still made, against zero, so the deltas equal
  // the totals.
  const later = summary({ sinceTs: now + DAY, beforeTs: now + DAY + 5 });
  expect(later).toMatchObject({ hasPriorData: false, series: [], byChannel: [] });
  expect(later.deltas).toEqual(later.totals);
});

// Weeks start on Monday, and the days before the first Monday of the year belong to week 00. 4
// January 2026 is a Sunday, so its last second is still in W00, and W01 begins at midnight.
test.each([
  ['hour', new Date(2026, 0, 4, 9, 59), '2026-01-04T09:00'],
  ['day', new Date(2026, 0, 4, 23, 59, 59), '2026-01-04'],
  ['week', new Date(2026, 0, 4, 23, 59, 59), '2026-W00'],
  ['week', new Date(2026, 0, 5), '2026-W01'],
  ['month', new Date(2026, 0, 31, 23, 59), '2026-01'],
] as const)('by %s, %s is listed under %s', (bucket, date, label) => {
  const { recordMany, summary } = temporaryActivity();
  recordMany([action({ ts: date.getTime() })]);
  expect(summary({ bucket }).series[0].bucket).toBe(label);
});

test('a file of an earlier version gets the missing columns, filled from existing ones', () => {
  const folder = temporaryFolder();
  const old = new DatabaseSync(join(folder, 'activity.db'));
  // This table has no columns for channel, method or recipient key, so their values must be
  // derived from platform, type and target_user. The rows cover mixed case, the prefixes "@", "u/"
  // and "R/", and missing users.
  old.exec(`
    CREATE TABLE activity (
      id INTEGER PRIMARY KEY AUTOINCREMENT, dedup_key TEXT UNIQUE NOT NULL, agent_id TEXT NOT NULL,
      agent_name TEXT, platform TEXT NOT NULL, type TEXT NOT NULL, handle TEXT, content TEXT, target_user TEXT,
      target_url TEXT, post_url TEXT, model TEXT, status TEXT DEFAULT 'posted', ts INTEGER NOT NULL,
      is_trial INTEGER DEFAULT 0, synced_at TEXT, created_at TEXT);
    INSERT INTO activity (dedup_key, agent_id, platform, type, target_user, ts) VALUES
      ('1', 'a', 'twitter-reply', 'reply', '@Jane', 1),
      ('2', 'a', 'Reddit-Reply', 'comment', 'u/Bob', 2),
      ('3', 'a', 'reddit-reply', 'comment', 'R/SaaS', 3),
      ('4', 'a', 'email-outreach', 'email', NULL, 4),
      ('5', 'a', 'github-twitter', 'github-post', NULL, 5),
      ('6', 'a', 'instagram-dm', 'direct_message', 'eve', 6);`);
  old.close();

  const store = temporaryActivity(folder);
  const read = () =>
    store
      .listActions()
      .reverse()
      .map((row) => [row.channel, row.method, row.recipientKey]);
  // "u/Bob" is a person and becomes "bob", but "R/SaaS" names a community and gives an empty key.
  // The platform "github-twitter" belongs to the channel "x", and a platform that fits no known
  // channel keeps its own name.
  const filled = [
    ['x', 'public', 'jane'],
    ['reddit', 'public', 'bob'],
    ['reddit', 'public', ''],
    ['email-outreach', 'dm', ''],
    ['x', 'content', ''],
    ['instagram', 'dm', 'eve'],
  ];
  expect(read()).toEqual(filled);
  store.close();
  // Reading still works after close, and the filled values have not changed.
  expect(read()).toEqual(filled);
});

/*
 * Checks the list of calendar events that one request builds from several sources: finished
 * actions, the agents' own logs, planned texts and runs, direct messages and e-mails. `setup`
 * replaces the activity, outreach and e-mail services with fixed lists, and the tests write the
 * rest into the store of the test host. Times are minutes after one fixed moment, so that the
 * expected order and grouping can be read as small numbers.
 */
import { expect, test } from 'vitest';
import { type CalendarServices, createCalendar } from '../../src/backlog/backlog.ts';
import {
  type ActivityAction,
  type Agent,
  type CalendarEvent,
  MINUTE,
  type PayloadOf,
} from '../../src/shared/shared.ts';
import { writeJson } from '../../src/store/store.ts';
import { testHost } from '../shell/host.ts';

const AT = Date.parse('2026-05-04T10:00:00Z');
const iso = (minutes: number) => new Date(AT + minutes * MINUTE).toISOString();

function setup(
  actions: Partial<ActivityAction>[] = [],
  messages: object[] = [],
  emails?: CalendarServices['emails'],
) {
  const { host, store } = testHost();
  const ada = { id: 'ada', platform: 'reddit-reply', personaName: 'Ada' } as Agent;
  const dm = { id: 'dm', platform: 'twitter-dm' } as Agent;
  const mail = { id: 'mail', platform: 'email-outreach', isOutreachProfile: true } as Agent;
  store.saveAgents([dm, ada, mail]);
  const { 'get-calendar-events': read } = createCalendar(host, {
    activity: { listActions: () => actions as ActivityAction[] },
    outreach: {
      // ISO strings in UTC with the same length sort like the times they stand for, so comparing
      // them as text is enough.
      listActivity: (_agentId, from, to) =>
        (messages as { createdAt: string }[]).filter(
          ({ createdAt }) => createdAt >= from && createdAt <= to,
        ) as never,
    },
    emails,
  });
  const events = async (span?: PayloadOf<'get-calendar-events'>) =>
    (await read?.(span, { via: 'app' })) as CalendarEvent[];
  const log = (entries: object[]) => writeJson(store.getStateFile('ada', 'reddit-reply'), { log: entries });
  return { store, events, log };
}

test('everything that was done is listed once, even if the agent itself has forgotten it', async () => {
  const reply = { type: 'reply', reply: 'Ask first.', subreddit: 'SaaS', url: 'u/1' };
  const old = {
    ts: AT - 99 * MINUTE,
    type: 'reply',
    content: 'Older',
    repliedToUser: 'r/SaaS',
    postUrl: 'u/0',
  };
  const { events, log } = setup([old as never]);
  // The same reply stands in the log four times. The entry at 20 minutes counts as a repeat of the
  // one at 0, while those at 40 and 70 are listed as new. The action from 99 minutes before is not
  // in this log and comes from the activity list alone.
  log([0, 20, 40, 70].map((minutes) => ({ ...reply, at: iso(minutes) })));
  const all = await events({ agentIds: ['ada'] });
  expect(all.map(({ ts }) => (ts - AT) / MINUTE)).toEqual([-99, 0, 40, 70]);
  expect(all[1]).toMatchObject({ kind: 'completed', title: 'Replied to r/SaaS', content: 'Ask first.' });
  // The entries at 20 and 40 minutes lie in this range, yet one event is expected: repeats are
  // merged here too.
  expect(await events({ from: AT + MINUTE, to: AT + 40 * MINUTE })).toHaveLength(1);
});

test('planned items show their state', async () => {
  const { store, events } = setup();
  const item = { id: 'i', type: 'post', content: 'Hi', context: {}, scheduledAt: AT } as const;
  // No agent has the id `gone`, so its item must not appear. The completed run `r2` is left out
  // too.
  store.saveScheduledBacklog({
    ada: [item, { ...item, id: 'f', status: 'failed', error: 'Gone' }],
    gone: [item],
  });
  const run = { runAt: AT + MINUTE, createdAt: 0, note: '' };
  store.saveScheduledRuns({
    ada: [
      { ...run, id: 'r1', status: 'scheduled' },
      { ...run, id: 'r2', status: 'completed' },
      { ...run, id: 'r3', status: 'no-action', completedAt: AT + 9 * MINUTE },
    ],
  });
  expect((await events()).map(({ id, title, status }) => [id, title, status])).toEqual([
    ['i', 'Scheduled post', 'scheduled'],
    ['f', 'Failed post', 'failed'],
    ['r1', 'Run agent', 'scheduled'],
    ['r3', 'Ran — nothing to post', 'no-action'],
  ]);
});

test('messages to people are shown at the time when they were sent, and together as the run that drafted them', async () => {
  // The status is 'sent' throughout, but just message 3 gets a `sentAt`, and so an event of its
  // own.
  const message = (id: number, minutes: number, more = {}) => ({
    id,
    handle: `p${id}`,
    displayName: null,
    status: 'sent',
    score: 80,
    draft: 'Hi',
    finalSentText: null,
    createdAt: iso(minutes),
    sentAt: null,
    ...more,
  });
  // A run takes in what was drafted up to 15 minutes after its first message. Messages 1 to 3 (0,
  // 10 and 15 minutes) form one; message 4 at 16 starts the next, though it follows the third by a
  // minute.
  const { events } = setup(
    [],
    [message(1, 0), message(2, 10), message(3, 15, { sentAt: iso(60) }), message(4, 16)],
  );
  const all = await events();
  expect(all.map(({ title, ts }) => [title, (ts - AT) / MINUTE])).toEqual([
    ['Twitter DM run', 0],
    ['Twitter DM run', 16],
    ["DM'd p3", 60],
  ]);
  // A range that starts after the beginning of a run does not include it. Otherwise it would be counted
  // twice.
  const after = await events({ from: AT + 5 * MINUTE, to: AT + 20 * MINUTE });
  // Messages 2 and 3 were created in this range, but must not turn into a run at minute 10.
  expect(after.map(({ ts }) => (ts - AT) / MINUTE)).toEqual([16]);
  expect(all[0].context).toMatchObject({ drafted: 3, sent: 1, recipients: [{ messageId: 1 }, {}, {}] });
});

test('planned e-mails are shown together with sent ones, and neither hides the other', async () => {
  const scheduled = {
    id: 'm1',
    subject: '60 calls',
    campaign_id: 'c1',
    body_text: 'Hi Jonas',
    scheduled_at: iso(30),
    error: null,
    email: 'jonas@example.org',
    prospect_name: 'Jonas',
    company: null,
  };
  const sent = {
    id: 'm2',
    handle: 'anna@example.org',
    displayName: 'Anna',
    subject: 'Re: Kempten',
    status: 'sent',
    score: 70,
    draft: 'Hi Anna',
    finalSentText: 'Hi Anna',
    createdAt: iso(0),
    sentAt: iso(5),
  };
  const emails = {
    listActivity: () => [sent],
    // Without a name the address takes its place in the title.
    listScheduled: () => [scheduled, { ...scheduled, id: 'm3', prospect_name: null, scheduled_at: iso(90) }],
  };
  const { events } = setup([], [], emails);
  const all = await events({ from: AT, to: AT + 95 * MINUTE });
  expect(all.map(({ id, title, content }) => [id, title, content])).toEqual([
    [`outreach-run-mail-${AT}`, 'Email run', ''],
    ['outreach-sent-email-outreach-m2', 'Emailed Anna', 'Hi Anna'],
    ['sched-email-m1', 'Email to Jonas', 'Hi Jonas'],
    ['sched-email-m3', 'Email to jonas@example.org', 'Hi Jonas'],
  ]);
  const broken = setup([], [], {
    ...emails,
    // If the planned e-mails cannot be read, the run and the sent e-mail still appear.
    listScheduled: () => {
      throw new Error('The database is locked.');
    },
  });
  expect(await broken.events()).toHaveLength(2);
});

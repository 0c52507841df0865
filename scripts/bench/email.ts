// What the user waits for with 100,000 e-mails stored: the review queue and its counts, compared with plain
// SQL that uses the best index; and how long timed jobs block everything else.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type EmailStore, openEmailStore } from '../../src/email/store/store.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

const MESSAGES = 100_000;
const CAMPAIGNS = 10;
const AGENT = 'agent1';

/**
 * The copy for the plain SQL is made after the filling, as later changes do not reach it. The
 * questions are measured before the timed jobs, because acting on answers changes the store.
 */
export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const store = openEmailStore(folder);
  const mailbox = fill(store);
  const plain = copyOf(store, join(folder, 'plain.db'));
  try {
    const questions = questionsTo(store);
    const bare = plainQuestions(plain);
    const measured: Measurement[] = [];
    // A question and its plain counterpart are paired by position alone, so questionsTo and
    // plainQuestions have to keep the same order.
    for (const [i, { name, ask }] of questions.entries()) {
      // An answer this short would mean that the filling and the question do not match, and a fast
      // empty answer would pass for a good result.
      if (JSON.stringify(ask()).length < 100) throw new Error(`Nothing to say about the ${name}`);
      measured.push(await compared(`${name}, beside plain SQL`, ask, bare[i], { rounds: 30 }));
    }
    // The yardstick is a fixed time here, not SQL: a job of 20 ms gives a ratio of 0.4, and above
    // 1 it blocks for longer than 50 ms.
    for (const [name, work] of Object.entries(byTheClock(store, mailbox))) {
      measured.push(
        await compared(`${name}, beside 50 ms`, work, () => busyFor(50), { rounds: 10, goal: 1 }),
      );
    }
    return measured;
  } finally {
    plain.close();
    store.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

const questionsTo = (store: EmailStore) => [
  { name: 'review queue of an agent', ask: () => store.reviewQueue({ agentId: AGENT }) },
  { name: 'e-mails of all', ask: () => store.listQueue('') },
  { name: 'counts of an agent', ask: () => store.funnel(AGENT) },
  { name: 'campaigns with their counts', ask: () => store.campaignOverview(AGENT) },
];

function byTheClock(store: EmailStore, mailbox: string) {
  let page = 0;
  return {
    'looking for what is due to be sent': () => store.dueScheduled(new Date().toISOString()),
    'looking for what is planned': () => store.plannedEmails(),
    'looking for follow-ups': () => store.dueFollowUps(AGENT),
    'looking for the next one of each campaign': () =>
      store.listCampaigns(AGENT).map(({ id }) => store.nextFollowUp(AGENT, id)),
    'acting on 50 answers': () => {
      // Moves on with each call, so no answer arrives twice. The first page holds person50 to
      // person99; pages beyond 665 would name people whom fill did not create.
      page++;
      // An answer refers to the first message its sender got, which has three times the number of
      // the person: person50 answers message150. This has to match the numbering in fill.
      const answers = Array.from({ length: 50 }, (_, i) => ({
        providerId: `${page}-${i}`,
        from: `person${page * 50 + i}@pots.example`,
        references: [`<message${(page * 50 + i) * 3}@shop.example>`],
        subject: 'Re: Pots',
        text: 'Tell me more',
        dsn: [],
        isReport: false,
      }));
      // Answers that are not recognised might cost less time, so anything but the full 50 ends the
      // benchmark.
      if (store.commitInboxPage(mailbox, answers, { page }) !== 50)
        throw new Error('Answers were not understood');
    },
  };
}

/**
 * Keeps the thread busy on purpose, as a timed job does; a timer would leave it free.
 */
function busyFor(ms: number): void {
  const end = performance.now() + ms;
  while (performance.now() < end);
}

/**
 * VACUUM INTO writes a compact copy with the same tables and indexes, so the plain SQL has the
 * same indexes to choose from. The target file must not hold anything yet.
 */
function copyOf({ getDb }: EmailStore, file: string): DatabaseSync {
  getDb().run('VACUUM INTO ?', file);
  const db = new DatabaseSync(file);
  db.exec('PRAGMA journal_mode = WAL');
  return db;
}

/**
 * The argument is put right after WHERE, so it has to be empty or a condition that ends in AND.
 * The comparison in ORDER BY gives 1 or 0, which puts messages waiting for review first, and
 * within both groups the newest lead.
 */
const QUEUE = (whose: string) => `
  SELECT m.*, p.*, parent.subject, parent.body_text, parent.sent_at,
    (SELECT count(*) FROM sequence_steps s WHERE s.campaign_id = m.campaign_id) AS steps,
    (SELECT wait_days FROM sequence_steps s
      WHERE s.campaign_id = m.campaign_id AND s.step_index = m.sequence_step + 1) AS next_wait,
    (SELECT reason FROM suppression s WHERE s.email = p.email) AS suppressed,
    (SELECT reason FROM email_reply_protection r
      WHERE r.email = p.email AND r.campaign_id IN ('', m.campaign_id) LIMIT 1) AS protection
  FROM messages m JOIN prospects p ON p.id = m.prospect_id LEFT JOIN messages parent ON parent.id = m.parent_message_id
  WHERE ${whose} m.archived_at IS NULL AND m.deleted_at IS NULL
    AND m.status IN ('pending_review', 'approved', 'sending', 'failed')
  ORDER BY m.status = 'pending_review' DESC, m.created_at DESC LIMIT 200`;

/** The same questions in the same order, each statement prepared once. */
function plainQuestions(db: DatabaseSync): (() => unknown)[] {
  const one = db.prepare(QUEUE('m.agent_id = ? AND'));
  const all = db.prepare(QUEUE(''));
  // Parses the research of each row, so that reading the JSON is part of the plain side's time
  // too.
  const parsed = (rows: Record<string, unknown>[]) =>
    rows.map((row) => JSON.parse(String(row.research_json)));
  const states = db.prepare('SELECT status, count(*) FROM messages WHERE agent_id = ? GROUP BY status');
  const people = db.prepare('SELECT count(DISTINCT prospect_id) FROM messages WHERE agent_id = ?');
  const events = db.prepare(`
    SELECT e.type, count(DISTINCT e.message_id) FROM events e JOIN messages m ON m.id = e.message_id
    WHERE m.agent_id = ? GROUP BY e.type`);
  const campaigns = db.prepare(`
    SELECT c.*, count(*), sum(m.status IN ('pending_review', 'approved')), sum(m.status = 'sent'),
      sum(m.status = 'failed'), sum(m.status = 'approved' AND m.scheduled_at IS NOT NULL), min(m.scheduled_at),
      count(DISTINCT m.prospect_id)
    FROM campaigns c JOIN messages m ON m.campaign_id = c.id WHERE c.agent_id = ? GROUP BY c.id`);
  return [
    () => parsed(one.all(AGENT)),
    () => parsed(all.all()),
    () => [states.all(AGENT), people.all(AGENT), events.all(AGENT)],
    () => campaigns.all(AGENT),
  ];
}

/**
 * Everybody got three e-mails, ten minutes apart, spread over two years. The last 500 people got only the
 * first, and their second one waits for review. One person in twenty answered.
 */
function fill(store: EmailStore): string {
  const db = store.getDb();
  const mailbox = store.saveAccount({
    fromName: 'Ada',
    fromEmail: 'ada@shop.example',
    physicalAddress: '1 Main Street',
  });
  const campaigns = Array.from({ length: CAMPAIGNS }, (_, i) =>
    store.createCampaign({ agentId: `agent${i % 2}`, name: `Campaign ${i}` }),
  );
  // One set of values serves the four statements, though none of them uses every name in it.
  const values = {
    messages: MESSAGES,
    campaigns: JSON.stringify(campaigns),
    mailbox,
    research: JSON.stringify({ news: Array(5).fill('A new kiln. '.repeat(8)) }),
    now: Date.now(),
    text: 'Hello, I saw your pots and liked them. '.repeat(15),
  };
  // Numbers the e-mails from 0, three to a person: 7 is step 1 of person2. They lie ten minutes
  // apart, the first about 694 days back and the last ten minutes ago. The new ones begin near
  // 98,500, which leaves person32834 to person33333 with only a first e-mail sent.
  const mails = `
    WITH RECURSIVE numbers(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n + 1 < :messages),
    mails AS (SELECT n, n / 3 AS person, n % 3 AS step, n > :messages - 1500 AS is_new,
      strftime('%Y-%m-%dT%H:%M:%fZ', (:now - (:messages - n) * 600000) / 1000.0, 'unixepoch') AS at FROM numbers)`;
  // People go in before their messages and messages before their events, so an id exists by the
  // time another row names it.
  db.transaction(() => {
    db.run(
      `${mails} INSERT INTO prospects (id, email, name, company, research_json, icp_score, updated_at)
       SELECT 'person' || person, 'person' || person || '@pots.example', 'Person ' || person, 'Pots ' || person,
         :research, person % 100, at
       FROM mails WHERE step = 0`,
      values,
    );
    // Step 0 counts as false, so a first e-mail has no parent, while message7 follows message6. Of
    // the new ones, step 0 is sent, step 1 waits for review without a sending time, and step 2 is
    // left out.
    db.run(
      `${mails} INSERT INTO messages (id, campaign_id, agent_id, prospect_id, account_id, sequence_step,
         parent_message_id, subject, body_text, status, message_id_header, created_at, updated_at, sent_at, sent_to)
       SELECT 'message' || n, :campaigns ->> (person % ${CAMPAIGNS}), 'agent' || (person % 2), 'person' || person,
         :mailbox, step, iif(step, 'message' || (n - 1), NULL), 'Pots', :text,
         iif(is_new AND step, 'pending_review', 'sent'), '<message' || n || '@shop.example>', at, at,
         iif(is_new AND step, NULL, at), 'person' || person || '@pots.example'
       FROM mails WHERE NOT (is_new AND step = 2)`,
      values,
    );
    // Only the third e-mail to a person whose number divides by 20 is marked as replied: for
    // person40 that is message122.
    db.run(
      `${mails} INSERT INTO events (id, message_id, prospect_id, type, at)
       SELECT 'event' || n, 'message' || n, 'person' || person, iif(person % 20 OR step < 2, 'sent', 'replied'), at
       FROM mails WHERE NOT is_new`,
      values,
    );
    // Uses the same remainder as the messages do, so a person belongs to the campaign that wrote
    // to them. Taking only step 0 gives one row for each person.
    db.run(
      `${mails} INSERT INTO campaign_prospects (campaign_id, prospect_id, status, updated_at)
       SELECT :campaigns ->> (person % ${CAMPAIGNS}), 'person' || person, 'drafted', at FROM mails WHERE step = 0`,
      values,
    );
  });
  // Opening the file again applies the protection of people who answered.
  store.close();
  return mailbox;
}

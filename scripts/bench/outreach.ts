// The outreach database, compared with plain SQL that answers the same question with the best index, on a
// file of 100,000 people and 200,000 messages; and whether a question takes longer there than on a file a
// tenth of the size.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type Outreach, openOutreach } from '../../src/outreach/outreach.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

const AGENTS = 10;
/**
 * In milliseconds: 604,800,000. The plain reservation statement below has the same number written
 * out, so both must change together.
 */
const WEEK = 7 * 24 * 3600_000;
/** How many messages each queue shows: the latest drafts of the agent, then those sent today. */
const IN_QUEUE = 200;
/**
 * How many of the 200 in each queue still wait for review. The other 150 are stored as sent.
 */
const OPEN = 50;

export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const large = filled(join(folder, 'large'), 100_000);
  const small = filled(join(folder, 'small'), 10_000);
  // Has to come after the large file is filled, since it copies what is there at that moment.
  const plain = withItsOwnIndexes(large, join(folder, 'plain.db'));
  try {
    checkAnswers(large, plain);
    const questions = questionsTo(large);
    const fewer = questionsTo(small);
    const bare = plainQuestions(plain);
    const measured: Measurement[] = [];
    // The three lists are matched by position alone. A question added to one of them or moved
    // needs the same change in the other, or unrelated queries would be compared.
    for (const [i, { name, ask, times }] of questions.entries()) {
      measured.push(
        await compared(`${name}, beside plain SQL`, ask, bare[i], { times }),
        await compared(`${name}, beside a tenth of the messages`, ask, fewer[i].ask, { times }),
      );
    }
    return measured;
  } finally {
    plain.close();
    large.close();
    small.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

interface Question {
  name: string;
  ask(): unknown;
  /** How often the question is asked in one round. */
  times: number;
}

/** Both sides must give the same answers, or comparing their times means nothing. */
function checkAnswers(outreach: Outreach, plain: DatabaseSync): void {
  // This set of questions has a counter of its own, so `contact` asks for person1 here and the
  // measured set still starts from the beginning. In the large file agent1 and agent2 wrote to
  // person1, so a message by another agent must be found.
  const [queue, , contact] = plainQuestions(plain);
  // Joins the ids in the order of the rows, so a queue that is sorted differently also counts as
  // different.
  const ids = (rows: unknown) => (rows as { id: number }[]).map(({ id }) => id).join();
  if (ids(queue()) !== ids(outreach.listMessages('agent1'))) throw new Error('The review queues differ');
  if (!contact()) throw new Error('Nobody was written to by another agent');
}

function questionsTo(outreach: Outreach): Question[] {
  const { accountBook } = outreach;
  // Shared by all questions of this set. It only goes up, so a number is not used twice, even when
  // a question is measured a second time against the smaller file.
  let post = 0;
  return [
    { name: 'review queue', times: 5, ask: () => outreach.listMessages('agent1') },
    {
      name: 'counters of the day',
      times: 50,
      ask: () => [
        outreach.countCreatedToday('agent1'),
        outreach.countSentToday('agent1'),
        outreach.getDaily('agent1').pages_visited,
      ],
    },
    {
      name: 'cross-agent check',
      times: 200,
      // Stays below 10,000, the number of people in the small file, so that both files know
      // everybody who is asked for.
      ask: () => outreach.findCrossAgentContact(`person${++post % 10_000}`, 'agent1'),
    },
    {
      name: 'is a post or its author taken',
      times: 500,
      // Meant to find nothing: stored targets begin with 3 and reserved ones with 1, and nobody is
      // stored under a name like nobody17. The search therefore cannot end early with a hit.
      ask: () =>
        accountBook.holderOf({
          site: 'twitter',
          account: 'shop',
          agentId: 'agent1',
          draftId: '',
          kind: 'reply',
          target: `4${++post % 1000}`,
          person: `nobody${post}`,
          personRest: WEEK,
        }),
    },
    {
      name: 'reply reservation',
      times: 10,
      // Post and person are new each time, so nothing stands in the way of the reservation. Each
      // call is meant to write, and the book grows while it is measured.
      ask: () =>
        accountBook.take({
          site: 'twitter',
          account: 'shop',
          agentId: 'agent1',
          draftId: `draft-${++post}`,
          kind: 'reply',
          target: `1${post}`,
          person: `new${post}`,
          personRest: WEEK,
        }),
    },
  ];
}

/** Uses a copy, so that neither side profits from an index made for the other. */
function withItsOwnIndexes({ getDb }: Outreach, file: string): DatabaseSync {
  // Copies into a new file through SQLite itself, so the source can stay open.
  getDb().run('VACUUM INTO ?', file);
  const db = new DatabaseSync(file);
  // The new index is partial. It leaves out archived messages, which are 198,000 of the 200,000,
  // so the history does not weigh on the queue. Dropping fails if the application's index has
  // another name, so renaming it there means changing it here.
  db.exec(`
    PRAGMA journal_mode = WAL;
    DROP INDEX idx_messages_agent_queue;
    CREATE INDEX plain_queue ON messages(agent_id) WHERE archived_at IS NULL;`);
  return db;
}

/** The same questions in the same order, each statement prepared once. */
function plainQuestions(db: DatabaseSync): (() => unknown)[] {
  // INDEXED BY makes the statement fail instead of quietly taking another index. SQLite can use
  // the partial index only because the condition on `archived_at` is repeated here. The limit
  // equals IN_QUEUE.
  const queue = db.prepare(`
    SELECT m.*, p.display_name, p.score, p.score_reasoning, p.dm_open, p.profile_json
    FROM messages m INDEXED BY plain_queue LEFT JOIN prospects p ON p.handle = m.handle
    WHERE m.agent_id = ? AND m.archived_at IS NULL ORDER BY m.id DESC LIMIT 200`);
  const created = db.prepare(
    'SELECT count(*) n FROM messages WHERE agent_id = ? AND created_at >= ? AND created_at < ?',
  );
  // The plus sign before `status` keeps SQLite from using an index on that column, which leaves
  // the choice to the agent and the time.
  const sent = db.prepare(
    `SELECT count(*) n FROM messages WHERE agent_id = ? AND sent_at >= ? AND sent_at < ? AND +status = 'sent'`,
  );
  const pages = db.prepare('SELECT pages_visited FROM daily_stats WHERE agent_id = ? AND date = ?');
  const contact = db.prepare(`
    SELECT agent_id, draft, final_sent_text, status, sent_at, created_at FROM messages
    WHERE handle = ? AND agent_id <> ? AND status <> 'skipped' ORDER BY id DESC LIMIT 1`);
  const taken = db.prepare(`
    SELECT * FROM account_book WHERE site = ? AND target = ? AND account IN (?, '') AND stage <> 'refused' LIMIT 1`);
  // The third parameter is the start of the rest period, now minus a week. Older entries for the
  // same person do not count.
  const answered = db.prepare(`
    SELECT * FROM account_book
    WHERE site = ? AND person = ? AND at > ? AND account IN (?, '') AND stage <> 'refused' LIMIT 1`);
  // Checks and inserts in one statement, so nothing can come between the two. If the post is
  // taken, or the person was answered within the week, the SELECT yields no row and nothing is
  // inserted. The numbered parameters let one value serve in several places.
  const reserve = db.prepare(`
    INSERT INTO account_book (site, account, agent_id, draft_id, kind, target, person, stage, at)
    SELECT 'twitter', ?1, ?2, ?3, 'reply', ?4, ?5, 'taken', ?6
    WHERE NOT EXISTS (SELECT 1 FROM account_book WHERE site = 'twitter' AND target = ?4 AND account = ?1)
      AND NOT EXISTS (SELECT 1 FROM account_book
        WHERE site = 'twitter' AND person = ?5 AND account = ?1 AND at > ?6 - 604800000)`);
  // Midnight in local time, while the column holds UTC text. Both limits become ISO strings of the
  // same form, whose alphabetical order is also their order in time. The agent's name passes
  // through unchanged, so the array fits the three parameters.
  const midnight = new Date().setHours(0, 0, 0, 0);
  const today = ['agent1', midnight, midnight + 24 * 3600 * 1000].map((value) =>
    typeof value === 'number' ? new Date(value).toISOString() : value,
  );
  let post = 0;
  // The fourth question looks for the person only if the post gave no row, which `get` reports as
  // undefined. The targets reserved by the fifth begin with 2 and so do not meet the stored ones,
  // which begin with 3.
  return [
    () => queue.all('agent1'),
    () => [created.get(...today), sent.get(...today), pages.get('agent1', '2026-01-01')],
    () => contact.get(`person${++post % 10_000}`, 'agent1'),
    () =>
      taken.get('twitter', `4${++post % 1000}`, 'shop') ??
      answered.get('twitter', `nobody${post}`, Date.now() - WEEK, 'shop'),
    () => reserve.run('shop', 'agent1', `plain-${++post}`, `2${post}`, `plain${post}`, Date.now()),
  ];
}

/** Two messages to each person, over two years; the latest of each agent wait in its queue. */
function filled(folder: string, people: number): Outreach {
  // Not recursive: the parent must exist, and a folder that is already there is an error, so a
  // database is not filled twice.
  mkdirSync(folder);
  const outreach = openOutreach(folder);
  const { db } = outreach.xRelationships();
  const profile = JSON.stringify({
    bio: 'Makes pots and sells them',
    posts: Array(5).fill('A new kiln. '.repeat(8)),
  });
  // `ms` is a piece of SQL, a column name or a question mark, and not a value. The result has the
  // form of toISOString, so it can be compared as text with times written by JavaScript.
  const iso = (ms: string) => `strftime('%Y-%m-%dT%H:%M:%fZ', ${ms} / 1000, 'unixepoch')`;
  // Gives the numbers from 0 to one less than the parameter. That question mark comes first in
  // every statement built on it, so the number of rows is the first argument of each `run` below.
  const numbers =
    'WITH RECURSIVE numbers(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n + 1 < ?)';
  const queued = AGENTS * IN_QUEUE;
  db.transaction(() => {
    db.run(
      `${numbers} INSERT INTO prospects (handle, display_name, profile_json, score, dm_open)
       SELECT 'person' || n, 'Person ' || n, ?, n % 100, 1 FROM numbers`,
      people,
      profile,
    );
    // Dividing whole numbers drops the rest, so the second message to a person comes from the next
    // agent. With 100,000 people, person7 hears from agent7 (n = 7) and from agent8 (n = 100,007).
    // Messages are five minutes apart, and even the latest is more than 48 hours old, so none
    // counts for today.
    db.run(
      `${numbers} INSERT INTO messages (agent_id, handle, draft, status, created_at, sent_at, archived_at)
       SELECT 'agent' || ((n + n / ${people}) % ${AGENTS}), 'person' || (n % ${people}), 'Hello, I saw your pots and liked them.',
         'sent', ${iso('at')}, ${iso('at')}, ${iso('at')}
       FROM (SELECT n, ? - (? - n) * 300000 AS at FROM numbers)`,
      2 * people - queued,
      Date.now() - 48 * 3600 * 1000,
      2 * people,
    );
    // Inserted last and without `archived_at`, so these make up the queues. With 10 agents the
    // first 500 rows wait for review, 50 for each agent, and the remaining 1,500 were sent just
    // now, which gives the counters of the day something to count. The handles go up to person5997
    // and so exist in the small file too.
    db.run(
      `${numbers} INSERT INTO messages (agent_id, handle, draft, status, sent_at)
       SELECT 'agent' || (n % ${AGENTS}), 'person' || (n * 3), 'Hello, I saw your pots and liked them.',
         CASE WHEN n < ${AGENTS * OPEN} THEN 'pending_review' ELSE 'sent' END,
         CASE WHEN n < ${AGENTS * OPEN} THEN NULL ELSE ${iso('?')} END
       FROM numbers`,
      queued,
      Date.now(),
    );
    // One entry every ten minutes, so about 1,008 fall within the week of rest and the others are
    // too old to matter for a person.
    db.run(
      `${numbers} INSERT INTO account_book (site, account, agent_id, draft_id, kind, target, person, text, stage, at)
       SELECT 'twitter', 'shop', 'agent1', 'draft' || n, 'reply', '3' || n, 'author' || n, 'Hello.', 'confirmed',
         ? - n * 600000 FROM numbers`,
      people,
      Date.now(),
    );
  });
  return outreach;
}

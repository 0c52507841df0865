// The activity log with a million actions, a million lines and 100,000 runs: its speed compared with plain
// SQL, and how long the main thread is blocked while the log catches up.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { DatabaseSync } from 'node:sqlite';
import { type Activity, createActivity, openActivityStore } from '../../src/engine/activity/activity.ts';
import { type Outreach, openOutreach } from '../../src/outreach/outreach.ts';
import type { AnalyticsRange, AnswerOf, Channel, Handler, PayloadOf } from '../../src/shared/shared.ts';
import { createLog } from '../../src/shell/log.ts';
import { createStore, type Host } from '../../src/store/store.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

const ACTIONS = 1_000_000;
/**
 * Ten lines belong to each run, because fill names the run of a line by dividing the line's number
 * by ten. Changing LINES or RUNS alone would give lines a run that does not exist, or leave runs
 * without lines.
 */
const LINES = 1_000_000;
const RUNS = 100_000;
const MESSAGES = 50_000;
const DAY = 24 * 3_600_000;
/** The main thread must not be blocked for longer than this, in milliseconds. */
const LONGEST_HOLD = 50;

/**
 * Both sides work on one database file: the log through its own connection, the plain SQL through
 * a second one opened after the file is filled. The order of the measurements matters, since
 * catchingUp adds 50,000 actions that the summaries and lists before it would otherwise have to go
 * through as well.
 */
export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const store = createStore({
    userDataDir: folder,
    secrets: { available: false, seal: (text) => text, open: (sealed) => sealed },
  });
  const outreach = openOutreach(folder);
  // The cast holds only as long as createActivity needs nothing of the host but its store.
  const activity = createActivity({ store } as Host, { outreach });
  // Lies inside the first folder, so removing that one removes this too.
  const empty = openActivityStore(mkdtempSync(join(folder, 'empty-')));
  fill(activity);
  const plain = new DatabaseSync(activity.getDb().file);
  try {
    return [
      await compared('a log line stored and shown, beside plain SQL', logged(activity), insertedLine(plain), {
        times: 100,
      }),
      await compared('a log line stored and shown, beside an empty file', logged(activity), logged(empty), {
        times: 100,
      }),
      await summed(activity, plain, '24h', 50),
      await summed(activity, plain, '30d', 10),
      await summed(activity, plain, 'all', 1),
      await compared('the latest 500 actions of an agent, beside plain SQL', ...listed(activity, plain)),
      await compared('runs counted for an export, beside plain SQL', ...counted(activity, plain)),
      await catchingUp(activity, outreach),
    ];
  } finally {
    // The databases are closed before their folder goes, because some systems refuse to delete a
    // file that is still open.
    plain.close();
    empty.close();
    activity.close();
    outreach.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

const OWNER = {
  runId: 'run',
  agentId: 'agent1',
  agentName: 'Agent',
  platform: 'twitter-reply',
  channel: 'x',
};
const MESSAGE = 'Found 12 posts about pots, 3 of them worth an answer.';
const show = (line: unknown) => JSON.stringify(line);

/**
 * Takes only recordRunLog, so the full log and the empty one can be passed alike. The emit
 * callback turns the line into JSON, and insertedLine does the same by hand, so that neither side
 * gets out of that work.
 */
function logged({ recordRunLog }: Pick<Activity, 'recordRunLog'>) {
  const log = createLog({ activeRun: () => OWNER, recordRunLog, emit: (_event, line) => show(line) });
  return () => log.sendLog({ level: 'info', msg: MESSAGE, agentId: 'agent1' });
}

function insertedLine(db: DatabaseSync) {
  db.exec('PRAGMA synchronous = NORMAL');
  const insert = db.prepare(`
    INSERT INTO run_logs (run_id, agent_id, agent_name, platform, channel, level, message, ts)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?)`);
  const { runId, agentId, agentName, platform, channel } = OWNER;
  return () => {
    const ts = Date.now();
    insert.run(runId, agentId, agentName, platform, channel, 'info', MESSAGE, ts);
    show({ level: 'info', msg: MESSAGE, agentId, runId, ts });
  };
}

/**
 * Calls the handler directly, so no trip between processes is measured. Looking a handler up by a
 * variable channel loses the link between payload and answer, which the casts restore.
 */
const ask = <C extends Channel>({ handlers }: Activity, channel: C, payload: PayloadOf<C>) =>
  (handlers[channel] as Handler<C>)(payload, { via: 'app' }) as Promise<AnswerOf<C>>;

const IS_CONFIRMED = `is_trial = 0 AND status IN ('posted', 'sent')`;
const IN_PERIOD = `${IS_CONFIRMED} AND ts >= ? AND ts < ?`;
/**
 * Counts people once per channel: person5 on x and person5 on reddit are two. Rows without a
 * recipient key, or outside the condition, become NULL, which count leaves out.
 */
const people = (where: string) =>
  `count(DISTINCT CASE WHEN recipient_key <> '' AND ${where} THEN channel || ':' || recipient_key END)`;

/** The key figures and charts of a period, which the Analytics page asks for most often. */
async function summed(activity: Activity, db: DatabaseSync, range: AnalyticsRange, rounds: number) {
  // Only these three ranges have an entry; with another one the destructuring would throw. Zero
  // days means no lower limit.
  const [days, format] = { '24h': [1, '%Y-%m-%dT%H:00'], '30d': [30, '%Y-%m-%d'], all: [0, '%Y-%m'] }[
    range as 'all'
  ] as [number, string];
  const totals = db.prepare(`
    SELECT ${people(`method IN ('public', 'dm', 'email')`)} AS unique_people,
      ${people(`method = 'public'`)} AS public_people, ${people(`method IN ('dm', 'email')`)} AS direct_people,
      sum(method = 'public') AS public_actions, sum(method = 'public' AND type LIKE '%comment%') AS comments,
      sum(method = 'public' AND type = 'reply') AS replies, sum(method = 'dm') AS dms,
      sum(method = 'email') AS emails, sum(method = 'content') AS content
    FROM activity WHERE ${IN_PERIOD}`);
  // The buckets are cut in local time, so an action shortly after midnight belongs to the local
  // day and not to the UTC day.
  const series = db.prepare(`
    SELECT strftime('${format}', ts / 1000, 'unixepoch', 'localtime') AS bucket, method,
      ${people('true')} AS people, count(*) AS actions
    FROM activity WHERE ${IN_PERIOD} GROUP BY bucket, method ORDER BY bucket`);
  const channels = db.prepare(`
    SELECT channel, ${people(`method IN ('public', 'dm', 'email')`)} AS people, count(*) AS actions
    FROM activity WHERE ${IN_PERIOD} GROUP BY channel ORDER BY people DESC, actions DESC`);

  const bare = () => {
    // The period excludes its upper end, so one millisecond is added to include an action stamped
    // right now.
    const now = Date.now() + 1;
    // For a range of 0 days this gives 0, which every time stamp reaches.
    const since = days && now - days * DAY;
    // Asks for the totals of the equally long period just before and drops them; only the work
    // counts. For 24h, since is now minus one day, so 2 * since - now is now minus two days.
    if (days) totals.get(2 * since - now, since);
    return [totals.get(since, now), series.all(since, now), channels.all(since, now)];
  };
  const ours = () => ask(activity, 'get-analytics-summary', { range });
  // Compares as JSON, so names and order of the columns count too: an alias renamed or moved in
  // the SQL above makes the summaries differ.
  const isSame = async () => {
    const { totals, series, byChannel } = await ours();
    return JSON.stringify([totals, series, byChannel]) === JSON.stringify(bare());
  };
  // An action can drop out of the period between the two queries, so a difference counts only when it shows
  // up twice.
  if (!(await isSame()) && !(await isSame())) throw new Error(`The summaries of ${range} differ`);
  return compared(`analytics of ${range}, beside plain SQL`, ours, bare, { rounds });
}

/**
 * Returned as a fixed pair, which is what lets bench spread it into the two arguments of compared.
 */
function listed(activity: Activity, db: DatabaseSync) {
  const list = db.prepare(`
    SELECT * FROM activity WHERE ${IS_CONFIRMED} AND agent_id = ? ORDER BY ts DESC LIMIT 500`);
  return [
    () => ask(activity, 'get-analytics-actions', { range: 'all', agentId: 'agent1', limit: 500 }),
    () => list.all('agent1'),
  ] as const;
}

/**
 * A start of 0 stands for the range all, and fill puts its runs on x, so both sides count the full
 * 100,000.
 */
function counted(activity: Activity, db: DatabaseSync) {
  const count = db.prepare('SELECT count(*) FROM agent_runs WHERE started_at >= ? AND channel = ?');
  return [
    () => ask(activity, 'get-analytics-export-count', { dataset: 'runs', range: 'all', channel: 'x' }),
    () => count.get(0, 'x'),
  ] as const;
}

/** The first look at the page after many messages were sent. */
async function catchingUp(activity: Activity, { getDb }: Outreach): Promise<Measurement> {
  // Writes straight into the database of the outreach, so the activity log learns of these
  // messages only through syncAllAgents.
  getDb().run(
    `WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?)
     INSERT INTO messages (agent_id, handle, draft, status, sent_at)
     SELECT 'agent1', 'person' || n, 'Hello, I saw your pots.', 'sent', ? FROM numbers`,
    MESSAGES,
    new Date().toISOString(),
  );
  // Counted before the clock starts, to check afterwards that exactly MESSAGES actions were added;
  // a copy that stopped early would otherwise look fast.
  const before = activity.count('actions');
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const start = performance.now();
  await activity.syncAllAgents();
  const seconds = (performance.now() - start) / 1000;
  // Stopped before the check below, whose query would otherwise count as a hold.
  delay.disable();
  if (activity.count('actions') !== before + MESSAGES) throw new Error('Messages are missing');
  // The monitor reports nanoseconds. A maximum of 42,000,000 is 42 ms, which gives a ratio of 0.84
  // against the limit of 50.
  const hold = delay.max / 1e6;
  return {
    name: `longest hold while ${MESSAGES} messages are copied`,
    ratio: hold / LONGEST_HOLD,
    goal: 1,
    detail: `${hold.toFixed(1)} ms of ${LONGEST_HOLD}; ${seconds.toFixed(1)} s in all`,
  };
}

/** A year of work of 20 agents. */
function fill({ getDb }: Activity): void {
  // Yields 1 up to :count, so each statement that begins with it has to be given a count.
  const numbers =
    'WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < :count)';
  // Long enough for a chart by months.
  const year = 370 * DAY;
  const now = Date.now();
  const at = ':now - (:count - n) * :year / :count';
  // One transaction spares a commit for each statement, and a failure leaves nothing half filled.
  getDb().transaction(() => {
    // The divisors 5, 7 and 3 share no factor, so channels, methods and types occur in every
    // combination. Agents repeat after 20, a multiple of 5, so an agent stays on one channel:
    // agent1 is always on reddit. Multiplying by 7919 scatters the people: 300,000 rows in a row
    // name 300,000 different ones, and each returns about three times in a million. Every seventh
    // row is content and has no recipient key.
    getDb().run(
      `${numbers} INSERT INTO activity (dedup_key, agent_id, agent_name, platform, channel, method, type,
         recipient, recipient_key, content, target_url, post_url, ts)
       SELECT 'agent' || (n % 20) || '|' || n, 'agent' || (n % 20), 'Agent ' || (n % 20), 'twitter-reply',
         CASE n % 5 WHEN 0 THEN 'x' WHEN 1 THEN 'reddit' WHEN 2 THEN 'linkedin' WHEN 3 THEN 'email' ELSE 'threads' END,
         CASE n % 7 WHEN 0 THEN 'content' WHEN 1 THEN 'dm' WHEN 2 THEN 'email' ELSE 'public' END,
         CASE n % 3 WHEN 0 THEN 'comment' ELSE 'reply' END,
         '@Person' || (n * 7919 % 300000), CASE n % 7 WHEN 0 THEN '' ELSE 'person' || (n * 7919 % 300000) END,
         'I saw your post about pots and liked how you glaze them. ' || n || ' of us here do it the same way.',
         'https://example.com/posts/' || n, 'https://example.com/answers/' || n, ${at}
       FROM numbers`,
      { count: ACTIONS, now, year },
    );
    getDb().run(
      `${numbers} INSERT INTO agent_runs (run_id, agent_id, agent_name, platform, channel, started_at, outcome)
       SELECT 'run' || n, 'agent' || (n % 20), 'Agent ' || (n % 20), 'twitter-reply', 'x', ${at}, 'completed'
       FROM numbers`,
      { count: RUNS, now, year },
    );
    getDb().run(
      `${numbers} INSERT INTO run_logs (run_id, agent_id, agent_name, platform, channel, level, message, ts)
       SELECT 'run' || (n / 10), 'agent' || (n % 20), 'Agent', 'twitter-reply', 'x', 'info', '${MESSAGE}', ${at}
       FROM numbers`,
      { count: LINES, now, year },
    );
  });
}

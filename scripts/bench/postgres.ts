// How long it takes to copy all e-mails into the user's own database, compared with a plain insert of the
// same rows from memory; and how long the main thread is blocked meanwhile.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Client } from 'pg';
import { createIntegrations } from '../../src/email/integrations/integrations.ts';
import { connect } from '../../src/email/integrations/postgres/connection.ts';
import { EMAIL_MESSAGES, EMAIL_PROSPECTS, insertion } from '../../src/email/integrations/postgres/tables.ts';
import { createMailSecrets } from '../../src/email/mail-secrets.ts';
import { type EmailStore, openEmailStore } from '../../src/email/store/store.ts';
import type { AnswerOf, Channel, Handler, PayloadOf } from '../../src/shared/shared.ts';
import { createStore, type Host } from '../../src/store/store.ts';
import { startPostgres } from '../../test/doubles/postgres.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

const PEOPLE = 50_000;
const BATCH = 200;
const STEP_MS = 5;
/** The main thread must not be blocked for longer than this, in milliseconds. */
const LONGEST_HOLD = 50;

export async function bench(): Promise<Measurement[]> {
  const server = await startPostgres();
  const userDataDir = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  // Sealing and opening only turn the value into a string, so no time goes into encryption of
  // secrets.
  const box = { available: true, seal: String, open: String };
  const store = createStore({ userDataDir, secrets: box });
  const db = openEmailStore(userDataDir);
  fill(db);
  // Has just these three members. The cast hides that from the compiler, so code that needs
  // another one would find it undefined.
  const host = { store, emit() {}, trackEvent() {} } as unknown as Host;
  const { handlers, close } = createIntegrations(host, { db, secrets: createMailSecrets(box) });
  // Calls the handler directly, without a page or a window in between.
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (await (handlers[channel] as Handler<C>)(payload, { via: 'app' })) as AnswerOf<C>;
  const copy = async () => {
    const answer = await ask('supabase-sync-now', undefined);
    // Each person has one prospect and one message, which makes 100,000 rows. A copy that pushed
    // any other number stops the benchmark, since its time would not be comparable.
    if (!answer.ok || answer.pushed !== 2 * PEOPLE) throw new Error(JSON.stringify(answer));
  };
  // Uses the same kind of encrypted connection.
  const plain = await connect(server.address());
  // `compared` awaits `end` after it has stopped the clock. Returning this from both sides empties
  // the tables between turns without timing it.
  const emptied = { end: () => plain.query('TRUNCATE tarvo_email_prospects, tarvo_email_messages') };
  try {
    await ask('set-supabase-settings', { connString: server.address() });
    // Has to come before `insertsOf`, which reads the copied rows back out of the tables. They are
    // emptied afterwards, so that the first round starts like the others.
    await copy();
    const inserts = await insertsOf(plain);
    await emptied.end();
    const held = watchThread();
    const measured = await compared(
      `${2 * PEOPLE} rows copied to Postgres, beside a plain insert`,
      async () => {
        // Watches the thread during the copy alone, not during the plain inserts or the emptying.
        held.begin();
        await copy();
        held.end();
        return emptied;
      },
      async () => {
        for (const insert of inserts) await plain.query(insert);
        return emptied;
      },
      { rounds: 5 },
    );
    // Covers the warm-up round too: with 5 rounds there is one, so this is the longest of six
    // copies.
    const longest = held.longest();
    const name = 'longest time that this held the main thread, in 50 ms';
    return [measured, { name, ratio: longest / LONGEST_HOLD, goal: 1, detail: `${longest.toFixed(0)} ms` }];
  } finally {
    // Closes the connections before the server, and the store's database before its folder is
    // deleted.
    close();
    db.close();
    await plain.end();
    await server.close();
    rmSync(userDataDir, { recursive: true, force: true });
  }
}

function fill(db: EmailStore): void {
  const campaignId = db.createCampaign({ agentId: 'a', name: 'Clinics' });
  // 57 characters, eight times: 456 for each research text and again for each message body.
  const about = 'Runs two practices in Augsburg, and books by phone only. '.repeat(8);
  // One transaction for all 100,000 rows, so that the database does not commit after each of them.
  // The call at the end is what runs it.
  db.getDb().transaction(() => {
    for (let index = 0; index < PEOPLE; index++) {
      const prospectId = db.upsertProspect({
        email: `person${index}@clinic${index}.example`,
        name: `Jonas Brandt ${index}`,
        company: 'Praxis Brandt',
        domain: `clinic${index}.example`,
        source: 'maps',
        research: { about, size: index },
        icpScore: 80,
        emailConfidence: 0.9,
      });
      db.insertDraft({ campaignId, agentId: 'a', prospectId, subject: '60 calls a day', bodyText: about });
    }
  });
}

/** The statements that fill the tables with the same rows again. */
async function insertsOf(plain: Client): Promise<{ text: string; values: unknown[] }[]> {
  const inserts = [];
  for (const table of [EMAIL_PROSPECTS, EMAIL_MESSAGES]) {
    // As text, the values come back as strings or null and can be sent again unchanged, without
    // being parsed into dates or objects. The array becomes a list with commas when it is put into
    // the statement.
    const columns = table.columns.map(([name]) => `"${name}"::text`);
    const text = `SELECT ${columns} FROM tarvo_${table.name}`;
    // Rows as arrays keep the order of the columns, which the flat list of parameters below
    // depends on.
    const { rows } = await plain.query<string[]>({ text, rowMode: 'array' });
    // 50,000 rows in steps of 200 give 250 statements for each table.
    for (let at = 0; at < rows.length; at += BATCH) {
      const values = rows.slice(at, at + BATCH);
      // Keeps what stands before `ON CONFLICT`, which leaves a plain insert. The number of rows is
      // passed because a last batch may be shorter.
      const [text] = insertion('tarvo_', table, values.length).split('ON CONFLICT');
      inserts.push({ text, values: values.flat() });
    }
  }
  return inserts;
}

/**
 * A timer should fire every 5 ms, and fires late when something else holds the thread. `longest`
 * lies outside `begin`, so it is kept from one watch to the next, while `begin` starts the clocks
 * anew and leaves out the time between.
 */
function watchThread() {
  let longest = 0;
  let timer: NodeJS.Timeout;
  return {
    longest: () => longest,
    begin() {
      let at = performance.now();
      let used = process.threadCpuUsage();
      timer = setInterval(() => {
        // A tick 65 ms after the previous one is 60 ms late. If the thread worked for 12 ms of
        // that, 12 counts. Processor time comes in microseconds, hence the division by 1000.
        const late = performance.now() - at - STEP_MS;
        const { user, system } = process.threadCpuUsage(used);
        // On a busy computer the thread also waits for a free processor. Only the time in which it worked
        // counts.
        longest = Math.max(longest, Math.min(late, (user + system) / 1000));
        at = performance.now();
        used = process.threadCpuUsage();
      }, STEP_MS);
    },
    end: () => clearInterval(timer),
  };
}

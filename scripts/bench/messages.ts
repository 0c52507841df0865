// What the user waits for with 5,000 drafted messages: opening and filtering their queue and approving
// everything in it at once, compared with plain SQL that does the same.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import type { Engine } from '../../src/engine/engine.ts';
import { createLearning } from '../../src/generation/generation.ts';
import { createMessaging } from '../../src/messaging/messaging.ts';
import { type Outreach, openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent, AnswerOf, Channel, Handler, PayloadOf } from '../../src/shared/shared.ts';
import { createStore, type Host } from '../../src/store/store.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

const MESSAGES = 5000;
const AGENT = 'agent1';

export async function bench(): Promise<Measurement[]> {
  const userDataDir = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const outreach = filled(userDataDir);
  // The copy is made once the messages are in and before anything is measured, so both sides begin
  // with the same rows.
  const plain = copyOf(outreach, join(userDataDir, 'plain.db'));
  const ids = outreach.listAllMessages().map(({ id }) => id);
  const ask = messagingOn(userDataDir, outreach);
  try {
    return [
      await compared(
        '5,000 messages opened, filtered and approved',
        () => {
          const { messages } = ask('get-outreach-queue', {});
          const open = messages?.filter(({ status }) => status === 'pending_review') ?? [];
          // Approves all 5,000 ids, not only the messages that the queue has just returned.
          const answer = ask('outreach-approve', { agentId: AGENT, messageIds: ids });
          if (open.length === 0 || !answer.ok) throw new Error('Nothing to approve');
          // Puts the messages back, so that the next round finds them waiting again. Otherwise its
          // queue would have nothing open and the check above would throw.
          ask('outreach-unapprove', { agentId: AGENT, messageIds: ids });
        },
        () => {
          const rows = plain.prepare(QUEUE).all() as { status: string; profile_json: string }[];
          const open = rows.filter(({ status }) => status === 'pending_review');
          // The result is dropped. Parsing is here so that the plain side also pays for reading
          // the stored profiles.
          for (const row of open) JSON.parse(row.profile_json);
          const move = plain.prepare(MOVE);
          // Two updates, there and back, to match approving and taking back on the other side.
          for (const status of ['approved', 'pending_review']) move.run(status, JSON.stringify(ids));
        },
        { times: 1, goal: 1.5 },
      ),
    ];
  } finally {
    plain.close();
    outreach.close();
    rmSync(userDataDir, { recursive: true, force: true });
  }
}

/**
 * The limit holds for reading only: at most the 1,000 newest of the 5,000 messages come back,
 * while MOVE changes all of them. The left join would keep a message whose person is not stored.
 */
const QUEUE = `
  SELECT m.*, p.display_name, p.score, p.score_reasoning, p.dm_open, p.profile_json
  FROM messages m LEFT JOIN prospects p ON p.handle = m.handle
  WHERE m.archived_at IS NULL ORDER BY m.id DESC LIMIT 1000`;

/**
 * json_each turns one JSON array into rows, so a single parameter carries any number of ids and
 * the statement stays the same.
 */
const MOVE = 'UPDATE messages SET status = ? WHERE id IN (SELECT value FROM json_each(?))';

function filled(userDataDir: string): Outreach {
  const outreach = openOutreach(userDataDir);
  // A single transaction, as 5,000 people and drafts with a commit each would make the setup slow.
  outreach.getDb().transaction(() => {
    for (let person = 0; person < MESSAGES; person++) {
      const handle = `person${person}`;
      const profile = { bio: 'Runs a bike shop. '.repeat(10), followers: person };
      outreach.upsertProspect({ handle, profile, score: person % 100 });
      outreach.insertDraft({ agentId: AGENT, handle, draft: `Hello ${handle}, how is business? `.repeat(5) });
    }
  });
  return outreach;
}

function copyOf({ getDb }: Outreach, file: string): DatabaseSync {
  // Writes the whole database, indexes included, into a new file. SQLite refuses if that file
  // already has content.
  getDb().run('VACUUM INTO ?', file);
  const db = new DatabaseSync(file);
  // `synchronous` belongs to the connection and not to the file, so it has to be set after
  // opening.
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
  return db;
}

/**
 * Builds the real message handlers on a store with one agent. Engine, browser and modules are
 * empty objects, so only channels that get by without them can be asked.
 */
function messagingOn(userDataDir: string, outreach: Outreach) {
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  // The id must be the one that the drafts were saved under, or the agent and its messages would
  // not belong together.
  store.saveAgents([{ id: AGENT, platform: 'twitter-dm', twitterHandle: 'ada' } as Agent]);
  const host = { store, emit() {}, sendLog() {}, trackEvent() {} } as unknown as Host;
  const { record } = createLearning(host, { llm: async () => '' });
  const { handlers } = createMessaging(host, {
    modules: {},
    engine: {} as Engine,
    browser: {} as AgentBrowser,
    outreach,
    recordFeedback: record,
    isPaused: () => false,
    copyText: async () => {},
  });
  // Calls the handler directly and returns what it gives back without waiting. The measured code
  // reads `messages` and `ok` at once, so this suits only handlers that answer synchronously.
  return <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (handlers[channel] as Handler<C>)(payload, { via: 'app' }) as AnswerOf<C>;
}

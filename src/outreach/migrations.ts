// Changes to the data of files from earlier versions. Each runs only once for each file.

import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Agent, normHandle } from '../shared/shared.ts';
import type { Database, Migration } from '../store/store.ts';
import { publicHandle, slugKey, storageHandle } from './handles.ts';

const INSTAGRAM = 'instagram-dm';
const LINKEDIN = 'linkedin-outreach';
/** Keys that contain the sending account and the agent. */
const SCOPED = 'instagram:%::%::%';

/**
 * Earlier versions marked drafts as approved before sending them. If sending failed, they stayed approved
 * without the user's consent, and could be sent with the next batch. Drafts that wait for a follow-back were
 * really approved.
 */
const returnFailedSends: Migration = {
  run(db) {
    const { changes } = db.run(`
      UPDATE messages SET status = 'pending_review'
      WHERE status = 'approved' AND last_error <> '' AND follow_state IS NOT 'waiting'`);
    if (changes > 0) console.log(`[outreach-db] returned ${changes} failed-send draft(s) to review`);
  },
  failed: (error) => console.warn('[outreach-db] approval migration skipped:', error.message),
};

/**
 * Stores Instagram people separately for each sending account and agent, so that another account starts from
 * zero.
 */
const scopeInstagramPeople: Migration = {
  run(db) {
    const accounts = instagramAccounts(db.file);
    scopeMessages(db, accounts);
    scopeEvaluations(db, accounts);
  },
  failed: (error) => console.warn('[outreach-db] Instagram account-scope migration skipped:', error.message),
};

/**
 * Earlier versions stored LinkedIn slugs in different spellings, and did not recognise the same person in
 * another one.
 */
const rewriteLinkedInPeople: Migration = {
  run(db) {
    const changed = (keys: string, rewrite: (key: string) => string) =>
      db
        .all<{ key: string }>(`SELECT DISTINCT ${keys}`)
        .map(({ key }) => ({ from: key, to: rewrite(key) }))
        .filter(({ from, to }) => from.toLowerCase() !== to);
    const changedHandles = (table: string) =>
      changed(`handle AS key FROM ${table} WHERE handle LIKE 'linkedin:%'`, (handle) =>
        storageHandle(LINKEDIN, handle),
      );

    for (const { from, to } of changedHandles('prospects')) {
      const key = publicHandle(to, LINKEDIN);
      db.run('UPDATE OR IGNORE prospects SET handle = ?, prospect_key = ? WHERE handle = ?', to, key, from);
      db.run('DELETE FROM prospects WHERE handle = ?', from);
    }
    for (const { from, to } of changedHandles('messages')) {
      db.run('UPDATE OR IGNORE messages SET handle = ? WHERE handle = ?', to, from);
      // Rows that could not be renamed are duplicates: second open drafts of the same agent to this person.
      db.run(`UPDATE messages SET handle = ?, status = 'skipped' WHERE handle = ?`, to, from);
    }
    for (const { from, to } of changedHandles('evaluated')) {
      db.run('UPDATE OR IGNORE evaluated SET handle = ? WHERE handle = ?', to, from);
      db.run('DELETE FROM evaluated WHERE handle = ?', from);
    }
    for (const { from, to } of changed('prospect_key AS key FROM linkedin_candidates', slugKey)) {
      // Of two rows for one person, keeps the one that says that the person was written to.
      db.run(
        `UPDATE OR REPLACE linkedin_candidates SET prospect_key = ?
         WHERE prospect_key = ? AND status IN ('drafted', 'pending_invitation', 'contacted')`,
        to,
        from,
      );
      db.run('UPDATE OR IGNORE linkedin_candidates SET prospect_key = ? WHERE prospect_key = ?', to, from);
      db.run('DELETE FROM linkedin_candidates WHERE prospect_key = ?', from);
    }
  },
  failed: (error) => console.warn('[outreach-db] LinkedIn handles were not rewritten:', error.message),
};

/**
 * In earlier versions, a Reddit user shared a row with the X user of the same name. The row contains the
 * latest research.
 */
const separateRedditPeople: Migration = {
  run(db) {
    const bare = `WHERE platform = 'reddit-dm' AND handle NOT LIKE 'reddit:%'`;
    db.run(`UPDATE OR IGNORE prospects SET handle = 'reddit:' || handle ${bare}`);
    db.run(`DELETE FROM prospects ${bare}`);
  },
  failed: (error) => console.warn('[outreach-db] Reddit people were not separated:', error.message),
};

/**
 * Earlier versions stored the replies of X accounts in a separate table. Replies that were only reserved when
 * the application ended were never sent.
 */
const recordXReplies: Migration = {
  run(db) {
    const isThere = db.get(`SELECT 1 FROM sqlite_master WHERE name = 'x_reply_reservations'`);
    if (!isThere) return;
    db.run(`
      INSERT INTO account_book (site, account, agent_id, draft_id, kind, target, person, stage, at)
      SELECT 'twitter', account, '', owner, 'reply', post_id, handle,
        CASE status WHEN 'confirmed' THEN 'confirmed' WHEN 'attempted' THEN 'unknown' ELSE 'taken' END, at
      FROM x_reply_reservations
      WHERE status IN ('confirmed', 'attempted') OR (status = 'queued' AND owner NOT LIKE 'reply-%')`);
  },
  failed: (error) => console.warn('[outreach-db] replies on X were not taken over:', error.message),
};

/** Messages of the last day still count for their account's limits. */
const recordMessages: Migration = {
  run(db) {
    db.run(`
      INSERT INTO account_book (site, account, agent_id, draft_id, kind, target, person, text, stage, at)
      SELECT substr(platform, 1, instr(platform, '-') - 1), coalesce(account_key, ''), agent_id,
        'message-' || id, 'message', '', coalesce(identity_key, replace(handle, 'linkedin:', '')),
        coalesce(final_sent_text, draft), 'confirmed', unixepoch(sent_at) * 1000
      FROM messages WHERE status = 'sent' AND unixepoch(sent_at) > unixepoch('now', '-1 day')`);
  },
  failed: (error) => console.warn('[outreach-db] messages of today were not taken over:', error.message),
};

/**
 * Earlier versions stored in the error field that a message waits for a follow-back. Now its state shows
 * that.
 */
const clearWaitingNotes: Migration = {
  run(db) {
    db.run(`UPDATE messages SET last_error = NULL WHERE last_error = 'Waiting for follow-back'`);
  },
  failed: (error) => console.warn('[outreach-db] notes about follow-backs stay:', error.message),
};

/**
 * On a LinkedIn in another language than English, earlier versions found neither the degree of connection nor a
 * button, and ruled out everybody as out of reach.
 */
const reopenLinkedInPeople: Migration = {
  run(db) {
    const unread = `FROM linkedin_candidates
      WHERE status = 'unreachable' AND json_extract(profile_json, '$.degree') = 'out'`;
    db.run(`DELETE FROM evaluated
      WHERE (agent_id, handle) IN (SELECT agent_id, 'linkedin:' || prospect_key ${unread})`);
    db.run(`UPDATE linkedin_candidates SET status = 'discovered'
      WHERE (agent_id, prospect_key) IN (SELECT agent_id, prospect_key ${unread})`);
  },
  failed: (error) => console.warn('[outreach-db] people on LinkedIn stay ruled out:', error.message),
};

export const migrations = [
  returnFailedSends,
  scopeInstagramPeople,
  rewriteLinkedInPeople,
  separateRedditPeople,
  recordXReplies,
  recordMessages,
  clearWaitingNotes,
  reopenLinkedInPeople,
];

/** Messages whose account is unknown keep their old keys. The account check before sending refuses them. */
function scopeMessages(db: Database, accounts: Map<string, string>): void {
  interface Row {
    id: number;
    agent_id: string;
    handle: string;
    account_key: string | null;
    identity_key: string | null;
  }
  const rows = db.all<Row>(
    `SELECT id, agent_id, handle, account_key, identity_key FROM messages
     WHERE platform = ? AND (coalesce(account_key, '') = '' OR coalesce(identity_key, '') = ''
       OR handle NOT LIKE ?)`,
    INSTAGRAM,
    SCOPED,
  );
  for (const { id, agent_id: agentId, handle, account_key, identity_key } of rows) {
    const account = normHandle(account_key) || accounts.get(agentId);
    const identity = normHandle(identity_key) || normHandle(publicHandle(handle, INSTAGRAM));
    if (!account || !identity) continue;
    const scoped = storageHandle(INSTAGRAM, identity, account, agentId);
    db.run(
      `INSERT OR IGNORE INTO prospects (handle, platform, account_key, prospect_key, profile_url, display_name,
         profile_json, website_summary, score, score_reasoning, dm_open, first_seen_at, last_scraped_at)
       SELECT ?, ?, ?, ?, profile_url, display_name, profile_json, website_summary, score, score_reasoning,
         dm_open, first_seen_at, last_scraped_at
       FROM prospects WHERE handle = ?`,
      scoped,
      INSTAGRAM,
      account,
      identity,
      handle,
    );
    // `OR IGNORE`, in case this agent has another open draft to the person: one of the two then keeps its old
    // key, instead of stopping the whole migration.
    db.run(
      'UPDATE OR IGNORE messages SET handle = ?, account_key = ?, identity_key = ? WHERE id = ?',
      scoped,
      account,
      identity,
      id,
    );
    moveEvaluation(db, agentId, handle, scoped);
  }
}

/** Converts the keys of people who were rejected without ever getting a message. */
function scopeEvaluations(db: Database, accounts: Map<string, string>): void {
  const rows = db.all<{ agent_id: string; handle: string }>(
    `SELECT agent_id, handle FROM evaluated WHERE handle LIKE 'instagram:%' AND handle NOT LIKE ?`,
    SCOPED,
  );
  for (const { agent_id: agentId, handle } of rows) {
    const account = accounts.get(agentId);
    const identity = publicHandle(handle, INSTAGRAM);
    if (account && identity) {
      moveEvaluation(db, agentId, handle, storageHandle(INSTAGRAM, identity, account, agentId));
    }
  }
}

function moveEvaluation(db: Database, agentId: string, from: string, to: string): void {
  if (from.toLowerCase() === to.toLowerCase()) return;
  db.run(
    `INSERT OR IGNORE INTO evaluated (agent_id, handle, outcome, score, at)
     SELECT agent_id, ?, outcome, score, at FROM evaluated WHERE agent_id = ? AND handle = ?`,
    to,
    agentId,
    from,
  );
  db.run('DELETE FROM evaluated WHERE agent_id = ? AND handle = ?', agentId, from);
}

/** The Instagram account of each agent, from the agents' file next to the database; empty without one. */
function instagramAccounts(databaseFile: string): Map<string, string> {
  try {
    const file = join(dirname(databaseFile), 'tarvo-ai', 'config.json');
    const { version, agents }: { version: number; agents: Agent[] } = JSON.parse(readFileSync(file, 'utf8'));
    const scoped = version === 2 ? agents.filter(({ id, platform }) => id && platform === INSTAGRAM) : [];
    return new Map(scoped.map((agent) => [String(agent.id), normHandle(agent.instagramHandle)]));
  } catch {
    return new Map();
  }
}

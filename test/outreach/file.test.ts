/*
 * Checks how the database file is opened, brought to the current format and repaired. Most tests
 * first write a file, either with the old tables or by damaging a current one, and close it. They
 * then open it through the outreach functions, whose first operation does the conversion, and read
 * the rows back. The order matters: a file, and any list of agents beside it, has to be complete
 * before that first operation.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { openOutreach } from '../../src/outreach/outreach.ts';
import { temporaryFolder, temporaryOutreach } from './temporary.ts';

test('a new file is complete after the first operation, and opened only once', () => {
  const outreach = temporaryOutreach();
  // Nothing is opened before this call; the first operation creates the file and its tables.
  expect(outreach.getProspect('alice')).toBeNull();
  const db = outreach.getDb();
  expect(outreach.getDb()).toBe(db);
  expect(db.get('PRAGMA user_version')).toMatchObject({ user_version: 8 });
  expect(db.get('PRAGMA journal_mode')).toMatchObject({ journal_mode: 'wal' });
  // Columns are added at the end of the table, so the last two show that the later steps ran as
  // well.
  const columns = db.all<{ name: string }>("SELECT name FROM pragma_table_info('messages')");
  expect(columns.slice(-2).map(({ name }) => name)).toEqual(['archived_at', 'last_error']);
  outreach.close();
  // Closing is not final: the next operation opens the file again.
  expect(outreach.getProspect('alice')).toBeNull();
  expect(outreach.xRelationships().get('shop', 'alice')).toBeNull();
});

test('a file that cannot be opened is tried again by the next operation', () => {
  const folder = join(temporaryFolder(), 'later');
  // The folder does not exist yet, and creating the functions does not touch the disk. Only the
  // call of `stats` fails, and it must not keep that failure for the next call.
  const { stats } = temporaryOutreach(folder);
  expect(() => stats('a')).toThrow();
  mkdirSync(folder);
  expect(stats('a')).toMatchObject({ pending: 0 });
});

/** A file in the format of the first version, with the rows of `fill`. */
function oldFile(fill: string, agents?: object[]): string {
  const folder = temporaryFolder();
  // Without foreign keys, `fill` can add messages to people who have no row in `prospects`, as
  // several tests do.
  const db = new DatabaseSync(join(folder, 'outreach.db'), { enableForeignKeyConstraints: false });
  db.exec(`
    CREATE TABLE prospects (
      handle TEXT PRIMARY KEY COLLATE NOCASE, display_name TEXT, profile_json TEXT NOT NULL, website_summary TEXT,
      score INTEGER, score_reasoning TEXT, dm_open INTEGER, first_seen_at TEXT, last_scraped_at TEXT);
    CREATE TABLE messages (
      id INTEGER PRIMARY KEY AUTOINCREMENT, agent_id TEXT NOT NULL,
      handle TEXT NOT NULL COLLATE NOCASE REFERENCES prospects(handle), draft TEXT NOT NULL, final_sent_text TEXT,
      status TEXT NOT NULL DEFAULT 'pending_review'
        CHECK (status IN ('pending_review', 'approved', 'sent', 'skipped')),
      cross_agent_warning TEXT, source_tweet_url TEXT, conversation_url TEXT, created_at TEXT, sent_at TEXT);
    CREATE TABLE evaluated (
      agent_id TEXT NOT NULL, handle TEXT NOT NULL COLLATE NOCASE, outcome TEXT NOT NULL, score INTEGER, at TEXT,
      PRIMARY KEY (agent_id, handle));
    ${fill}`);
  db.close();
  // Without `agents` no configuration is written, which is a case of its own: the conversion then
  // cannot look up the account of an agent.
  if (agents) {
    mkdirSync(join(folder, 'tarvo-ai'));
    writeFileSync(join(folder, 'tarvo-ai', 'config.json'), JSON.stringify({ version: 2, agents }));
  }
  return folder;
}

test('people and messages of the first version belong to X', () => {
  // These tables have no column for the platform, so the conversion has to fill in the one for X.
  const folder = oldFile(`
    INSERT INTO prospects (handle, profile_json, score) VALUES ('alice', '{"bio":"Potter"}', 80);
    INSERT INTO messages (agent_id, handle, draft, created_at)
      VALUES ('a', 'alice', 'Hi', '2025-01-01T00:00:00.000Z');`);
  const { listMessages, getDb } = temporaryOutreach(folder);
  expect(listMessages('a')).toMatchObject([
    { platform: 'twitter-dm', actionType: 'direct_message', score: 80, prospect: { bio: 'Potter' } },
  ]);
  const indexes = getDb().all(
    "SELECT name FROM sqlite_master WHERE name LIKE 'idx_%_key' OR name LIKE '%_identity'",
  );
  expect(indexes).toHaveLength(3);
});

test('texts that an earlier version sent today still count, for every account if they name none', () => {
  const sentAt = new Date().toISOString();
  const folder = oldFile(`
    INSERT INTO messages (agent_id, handle, draft, status, sent_at) VALUES
      ('a', 'alice', 'Hi', 'sent', '${sentAt}'), ('a', 'bob', 'Hi', 'sent', '2025-01-01T00:00:00.000Z');`);
  const { accountBook } = temporaryOutreach(folder);
  // The message names no account and therefore counts for `shop` too. The one from 2025 is not
  // from today, so the result is 1.
  expect(accountBook.sentToday({ site: 'twitter', account: 'shop' }, 'message')).toBe(1);
});

test('failed messages go back to review, once per file', () => {
  vi.spyOn(console, 'log').mockReturnValue();
  // Only the first row is a failed message. The second waits for a follow and has its text in
  // `last_error` for that reason, the third has an empty error, and the fourth is already sent.
  const folder = oldFile(`
    ALTER TABLE messages ADD COLUMN last_error TEXT;
    ALTER TABLE messages ADD COLUMN follow_state TEXT;
    INSERT INTO messages (agent_id, handle, draft, status, last_error, follow_state) VALUES
      ('a', 'failed', '', 'approved', 'No button', NULL),
      ('a', 'waits', '', 'approved', 'Waiting for follow-back', 'waiting'),
      ('a', 'fine', '', 'approved', '', NULL),
      ('a', 'gone', '', 'sent', 'Not confirmed', NULL);`);
  const states = () => {
    const outreach = openOutreach(folder);
    const queue = outreach.listMessages('a').map(({ handle, status }) => [handle, status]);
    // Message 3 gets an error after the conversion. The second opening must leave it approved,
    // which shows that the step runs once and not at every start.
    outreach.setLastError(3, 'Failed now');
    outreach.close();
    return Object.fromEntries(queue);
  };
  const expected = { failed: 'pending_review', waits: 'approved', fine: 'approved', gone: 'sent' };
  expect(states()).toEqual(expected);
  expect(states()).toEqual(expected);
  // One line for two openings, with a count of 1.
  expect(vi.mocked(console.log).mock.calls).toEqual([
    ['[outreach-db] returned 1 failed-send draft(s) to review'],
  ]);
});

/**
 * The rows cover the possible sources of an account: the agent that wrote, an `account_key` in the
 * row, or neither. A converted key has the form `instagram:account::agent::person`.
 */
const INSTAGRAM_ROWS = `
  ALTER TABLE messages ADD COLUMN platform TEXT NOT NULL DEFAULT 'instagram-dm';
  ALTER TABLE messages ADD COLUMN account_key TEXT;
  ALTER TABLE messages ADD COLUMN identity_key TEXT;
  INSERT INTO prospects (handle, display_name, profile_json, first_seen_at)
    VALUES ('instagram:alice', 'Alice', '{}', '2025-01-01T00:00:00.000Z');
  INSERT INTO messages (agent_id, handle, draft, account_key) VALUES
    ('agent-1', 'instagram:alice', 'Hi', NULL),
    ('gone', 'instagram:alice', 'Hi', NULL),
    ('gone', 'instagram:bob', 'Hi', '@Other'),
    ('agent-1', 'instagram:shop::alice', 'Hi again', NULL);
  INSERT INTO evaluated (agent_id, handle, outcome, score) VALUES
    ('agent-1', 'instagram:alice', 'queued', 80),
    ('agent-1', 'instagram:cid', 'low_score', 10),
    ('gone', 'instagram:bob', 'queued', 70),
    ('x', 'instagram:dan', 'low_score', 10);`;

test('Instagram people are stored per account and per agent that wrote to them', () => {
  const folder = oldFile(INSTAGRAM_ROWS, [
    { id: 'agent-1', platform: 'instagram-dm', instagramHandle: '@Shop' },
    { id: 'x', platform: 'twitter-dm', instagramHandle: 'shop' },
  ]);
  const { getDb, getProspect, hasContacted, wasEvaluated } = temporaryOutreach(folder);
  // The last row is a second open draft to the same person, so it is not changed.
  expect(getDb().all('SELECT handle, account_key FROM messages ORDER BY id')).toMatchObject([
    { handle: 'instagram:shop::agent-1::alice', account_key: 'shop' },
    { handle: 'instagram:alice', account_key: null },
    { handle: 'instagram:other::gone::bob', account_key: 'other' },
    { handle: 'instagram:shop::alice', account_key: null },
  ]);
  expect(getProspect('alice', 'instagram-dm', 'shop', 'agent-1')).toMatchObject({
    display_name: 'Alice',
    prospect_key: 'alice',
    first_seen_at: '2025-01-01T00:00:00.000Z',
  });
  // The old row has to stay, because the message of the agent `gone` names no account and still
  // refers to it.
  expect(getProspect('instagram:alice')).not.toBeNull();
  expect(hasContacted('agent-1', 'alice', 'instagram-dm', 'shop')).toBe(true);
  // This person has no message, only an evaluation, which must move to the new key as well so that
  // the person is not looked at twice.
  expect(wasEvaluated('agent-1', 'cid', 'instagram-dm', 'shop')).toBe('low_score');
  expect(getDb().all('SELECT handle FROM evaluated ORDER BY handle')).toMatchObject([
    { handle: 'instagram:dan' },
    { handle: 'instagram:other::gone::bob' },
    { handle: 'instagram:shop::agent-1::alice' },
    { handle: 'instagram:shop::agent-1::cid' },
  ]);
});

test('without a list of agents, only messages that name their account are converted', () => {
  const { getDb } = temporaryOutreach(oldFile(INSTAGRAM_ROWS));
  // The pattern needs two separators, so it finds converted keys but not `instagram:shop::alice`.
  // Only message 3 names its account.
  const scoped = getDb().all("SELECT id FROM messages WHERE handle LIKE 'instagram:%::%::%'");
  expect(scoped).toMatchObject([{ id: 3 }]);
  // Rows that cannot be assigned do not hold up the conversion; the file still reaches the current
  // format.
  expect(getDb().get('PRAGMA user_version')).toMatchObject({ user_version: 8 });
});

test('LinkedIn people of earlier versions are recognised with any spelling of their address', () => {
  // The same address occurs with and without percent signs, in upper and lower case, and with an
  // accent as one character or as a letter followed by a mark.
  const folder = oldFile(`
    INSERT INTO prospects (handle, display_name, profile_json) VALUES
      ('linkedin:ann%2c-phd', 'Ann', '{}'), ('linkedin:o%27neil', NULL, '{}'), ('linkedin:jane', 'Jane', '{}');
    INSERT INTO messages (agent_id, handle, draft, status) VALUES
      ('a', 'linkedin:Ann,-PhD', 'Hi', 'sent'), ('a', 'linkedin:jose%cc%81', 'Hi', 'pending_review'),
      ('a', 'linkedin:jos%c3%a9', 'Hello', 'pending_review'), ('a', 'linkedin:r%26d', 'Hi', 'sent');
    INSERT INTO evaluated (agent_id, handle, outcome) VALUES ('a', 'linkedin:o''neil', 'low_score');`);
  const outreach = temporaryOutreach(folder);
  const on = 'linkedin-outreach';
  const statuses = outreach.listAllMessages().map(({ handle, status }) => [handle, status]);
  // The two spellings of José become one person with two open drafts. Only one may stay open, so
  // the earlier one is skipped.
  expect(statuses).toEqual([
    ['linkedin:ann%2c-phd', 'sent'],
    ['linkedin:jos%c3%a9', 'skipped'],
    ['linkedin:jos%c3%a9', 'pending_review'],
    ['linkedin:r%26d', 'sent'],
  ]);
  // Each spelling is reduced to the stored form before the search. `R%26D` and `r&d`, for example,
  // both find `linkedin:r%26d`.
  for (const slug of ['ann%2C-phd', 'Ann,-PhD', 'r&d', 'R%26D', 'jose\u0301']) {
    expect(outreach.hasContacted('a', slug, on), slug).toBe(true);
  }
  expect(outreach.getProspect('ann,-phd', on)?.display_name).toBe('Ann');
  expect(outreach.wasEvaluated('a', 'o%27neil', on)).toBe('low_score');
  // The count is 1 because the other draft was already skipped by the conversion.
  expect(outreach.skipQueuedForHandle('josé', on)).toBe(1);
});

test('people who seemed out of reach on a LinkedIn in another language are looked at again', () => {
  const folder = temporaryFolder();
  const before = openOutreach(folder);
  // Both are marked unreachable, and only the stored degree differs: `out` is looked at again,
  // while `3rd` is a real result and stays.
  for (const [key, degree] of [
    ['ann', 'out'],
    ['bob', '3rd'],
  ]) {
    before.saveLinkedInCandidates('a', [{ key, profileUrl: `https://www.linkedin.com/in/${key}/` }]);
    before.updateLinkedInCandidate('a', key, 'unreachable', { profile: { degree }, researched: true });
    before.markEvaluated('a', key, 'connect_unavailable', null, 'linkedin-outreach');
  }
  // The rows were written in the current format. Setting the number back makes the next opening
  // run the last step again.
  before.getDb().exec('PRAGMA user_version = 7');
  before.close();
  const { listLinkedInCandidates, wasEvaluated } = temporaryOutreach(folder);
  expect(listLinkedInCandidates('a', 'discovered')).toMatchObject([{ prospect_key: 'ann' }]);
  // The evaluation has to go together with the status, or the person would be found again but
  // passed over as already judged.
  expect(wasEvaluated('a', 'ann', 'linkedin-outreach')).toBeNull();
  expect(wasEvaluated('a', 'bob', 'linkedin-outreach')).toBe('connect_unavailable');
});

test('people of earlier versions who shared a row are assigned to the site that was read last', () => {
  // The handle alone is the key of `prospects`, so two people on different sites share one row.
  // Its platform tells whose data it holds.
  const folder = oldFile(`
    ALTER TABLE prospects ADD COLUMN platform TEXT NOT NULL DEFAULT 'twitter-dm';
    ALTER TABLE messages ADD COLUMN platform TEXT NOT NULL DEFAULT 'twitter-dm';
    INSERT INTO prospects (handle, platform, score, profile_json) VALUES
      ('alice', 'reddit-dm', 55, '{}'), ('bob', 'twitter-dm', 80, '{}');
    INSERT INTO messages (agent_id, platform, handle, draft) VALUES
      ('x', 'twitter-dm', 'alice', 'Hi'), ('r', 'reddit-dm', 'alice', 'Hi'),
      ('x', 'twitter-dm', 'bob', 'Hi'), ('r', 'reddit-dm', 'bob', 'Hi');`);
  const { listMessages } = temporaryOutreach(folder);
  const scores = listMessages().map(({ agentId, handle, score }) => [agentId, handle, score]);
  // The score goes to the person on the platform of the old row: 55 to alice on Reddit, 80 to bob
  // on X. The others get null instead of the score of a stranger.
  expect(scores).toEqual([
    ['r', 'bob', null],
    ['x', 'bob', 80],
    ['r', 'alice', 55],
    ['x', 'alice', null],
  ]);
});

test('a damaged file loses only the people in the damaged place', () => {
  vi.spyOn(process, 'emitWarning').mockReturnValue();
  const folder = temporaryFolder();
  const before = openOutreach(folder);
  // Each draft has 900 characters, so 300 of them fill far more pages than the damage covers, and
  // the middle of the file lies among the messages.
  const draft = 'Hi '.repeat(300);
  for (let person = 0; person < 300; person++) {
    before.insertDraft({ agentId: 'a', handle: `p${person}`, draft });
    before.bumpDaily('a', { pages: 1 });
  }
  before.close();
  const file = join(folder, 'outreach.db');
  const content = readFileSync(file);
  // The 8,000 overwritten bytes are about the length of nine drafts, so few people can be lost.
  const middle = content.length >> 1;
  writeFileSync(file, content.fill('?', middle, middle + 8_000));

  const after = temporaryOutreach(folder);
  // The first read reports the damage. The next one works with a repaired file, so the same call
  // succeeds.
  expect(() => after.listAllMessages()).toThrow('malformed');
  const known = after.listAllMessages().length;
  expect(known).toBeGreaterThan(250);
  expect(known).toBeLessThan(300);
  // The first and the last person lie far from the damage, so the repair must have read on both
  // sides of it.
  for (const handle of ['p0', 'p299']) expect(after.hasContacted('a', handle)).toBe(true);
  // The page visits are in another table and must all survive.
  expect(after.pagesInWindow('a', 3_600_000)).toBe(300);
  expect(after.getDb().get('PRAGMA integrity_check')).toMatchObject({ integrity_check: 'ok' });
});

test('a failed change of older data is reported, and tried again before the next one', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // The trigger rejects each update of a message, so the step that returns failed messages to
  // `pending_review` cannot finish.
  const folder = oldFile(`
    ALTER TABLE messages ADD COLUMN last_error TEXT;
    INSERT INTO messages (agent_id, handle, draft, status, last_error) VALUES ('a', 'alice', '', 'approved', 'No');
    CREATE TRIGGER stuck BEFORE UPDATE ON messages BEGIN SELECT raise(ABORT, 'stuck'); END;`);
  const first = openOutreach(folder);
  // The file can be used despite the failed step, but its number stays at 0. That is how the next
  // opening knows that the work is still to be done.
  expect(first.getDb().get('PRAGMA user_version')).toMatchObject({ user_version: 0 });
  first.getDb().exec('DROP TRIGGER stuck');
  first.close();
  expect(warn.mock.calls).toEqual([['[outreach-db] approval migration skipped:', 'stuck']]);
  // With the trigger gone, the same step succeeds at the second opening.
  expect(temporaryOutreach(folder).getMessage(1)?.status).toBe('pending_review');
});

import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { EmailStore } from '../../../src/email/store/store.ts';
import { openOutreach } from '../../../src/outreach/outreach.ts';
import { type PostgresServer, startPostgres } from '../../doubles/postgres.ts';
import { integrationsFor } from './setup.ts';

let server: PostgresServer;
beforeAll(async () => {
  server = await startPostgres();
});
afterAll(() => server?.close());

let databases = 0;
/** Connects to a new database on the same server. */
async function connected(more: Parameters<typeof integrationsFor>[0] = {}) {
  const name = `db${++databases}`;
  await server.query(`CREATE DATABASE ${name}`);
  const owner = await server.connect(name);
  onTestFinished(() => owner.end());
  const user = integrationsFor(more);
  const address = server.address(name);
  const answer = await user.ask('set-supabase-settings', { connString: address });
  expect(answer).toEqual({ ok: true });
  return {
    ...user,
    name,
    address,
    owner,
    async sync() {
      // Changes in the millisecond in which a sync begins are copied again by the next sync, so wait until it
      // is over.
      await pause(2);
      return user.ask('supabase-sync-now', undefined);
    },
    /** What the user reads in the database. */
    rows: async (sql: string) => (await owner.query({ text: sql, rowMode: 'array' })).rows as unknown[][],
    async view() {
      const answer = await user.ask('get-integrations', undefined);
      return answer.ok ? answer.supabase : undefined;
    },
  };
}

const PEOPLE = 50_000;

function fill({ getDb, upsertProspect, insertDraft }: EmailStore, campaignId: string): void {
  getDb().transaction(() => {
    for (let index = 0; index < PEOPLE; index++) {
      const prospectId = upsertProspect({ email: `p${index}@pots.example`, research: { index } });
      insertDraft({ campaignId, agentId: 'a', prospectId, subject: `Pot ${index}`, bodyText: 'Hello' });
    }
  });
}

/** Compares everything in the application with everything in the database. */
async function compare({ db, owner }: Awaited<ReturnType<typeof connected>>): Promise<void> {
  for (const [table, column] of [
    ['prospects', 'email'],
    ['messages', 'subject'],
  ]) {
    const own = db.getDb().all(`SELECT id, ${column}, updated_at FROM ${table} ORDER BY id`);
    const { rows } = await owner.query(
      `SELECT id, ${column}, updated_at FROM tarvo_email_${table} ORDER BY id COLLATE "C"`,
    );
    expect(rows.map((row) => ({ ...row, updated_at: row.updated_at.toISOString() }))).toEqual(own);
  }
}

test('100,000 rows arrive completely, however often the connection breaks', async () => {
  const it = await connected();
  fill(it.db, it.campaignId);
  let seen = 0;
  for (const share of [0.2, 0.7]) {
    const broken = it.sync();
    await vi.waitUntil(() => it.events.some(([, at]) => (at as { pushed: number }).pushed > share * PEOPLE), {
      timeout: 280_000,
      interval: 5,
    });
    server.wire.cut();
    expect(await broken).toMatchObject({ ok: false, pushed: 0 });
    expect((await it.view())?.lastError).toBe('The connection to the database broke off.');
    it.events.length = 0;
    const [[there]] = await it.rows('SELECT count(*)::int FROM tarvo_email_prospects');
    expect(there).toBeGreaterThan(seen);
    seen = there as number;
  }
  const rest = await it.sync();
  expect(rest.pushed).toBeLessThan(2 * PEOPLE - seen + 20_000);
  expect(rest.ok).toBe(true);
  await compare(it);
  expect(await it.sync()).toEqual({ ok: true, pushed: 0 });
  expect((await it.view())?.lastError).toBeNull();
});

/** Each of these texts has broken a sync somewhere else. */
test('any text arrives, or the closest one that the database can store', async () => {
  const it = await connected();
  const { id, prospectId } = it.draft('odd@pots.example', {
    subject: `half \uD83D, none \0, '); DROP TABLE tarvo_email_messages; --`,
  });
  const change = (columns: string, ...values: (string | number)[]) =>
    it.db.getDb().run(`UPDATE prospects SET ${columns} WHERE id = ?`, ...values, prospectId);
  change(
    'research_json = ?, icp_score = 7.5',
    JSON.stringify({ 'a\0': ['\uD83D', 'ü🙂', { deep: '\uDE00' }] }),
  );
  change('name = ?, email_confidence = 1e300, first_seen_at = ?', 'x'.repeat(100_000), '2026-13-45');
  const broken = it.db.upsertProspect({ email: `${'long'.repeat(2000)}@pots.example`, name: 'Bo' });
  it.db.getDb().run(`UPDATE prospects SET research_json = '{"cut' WHERE id = ?`, broken);
  expect(await it.sync()).toEqual({ ok: true, pushed: 3 });

  expect(await it.rows('SELECT id, subject FROM tarvo_email_messages')).toEqual([
    [id, `half \uFFFD, none \uFFFD, '); DROP TABLE tarvo_email_messages; --`],
  ]);
  const columns = 'research, icp_score, email_confidence, first_seen_at, length(name)';
  expect(await it.rows(`SELECT ${columns} FROM tarvo_email_prospects ORDER BY length(name) DESC`)).toEqual([
    [{ 'a\uFFFD': ['\uFFFD', 'ü🙂', { deep: '\uFFFD' }] }, 8, null, null, 100_000],
    [null, null, null, expect.any(Date), 2],
  ]);
});

test('names from the settings cannot change what an SQL statement does', async () => {
  const it = await connected();
  const prefix = `x"; DROP TABLE kept; --`;
  await it.owner.query('CREATE TABLE kept ()');
  const { integrations } = it.store.loadDefaults();
  const supabase = { ...integrations?.supabase, tablePrefix: prefix };
  it.store.saveDefaults({ integrations: { ...integrations, supabase } });
  it.draft('bo@pots.example');
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });
  const tables = await it.rows(`SELECT tablename FROM pg_tables WHERE schemaname = 'public'`);
  expect(tables.flat().sort()).toEqual([
    'kept',
    ...['dm_messages', 'dm_prospects', 'email_messages', 'email_prospects', 'social_actions'].map(
      (name) => prefix + name,
    ),
  ]);

  supabase.tablePrefix = 'long'.repeat(12);
  it.store.saveDefaults({ integrations: { ...integrations, supabase } });
  expect(await it.sync()).toMatchObject({ error: 'The prefix of the table names is too long.' });
});

test('a new, emptied or reused database contains everything in the end', async () => {
  const it = await connected();
  // Several requests may try to create the tables at the same time.
  const tried = Array.from({ length: 8 }, () => it.ask('test-supabase', {}));
  expect((await Promise.all(tried)).filter(({ ok }) => !ok)).toEqual([]);
  const count = async (owner = it.owner) =>
    (await owner.query('SELECT count(*)::int AS n FROM tarvo_email_prospects')).rows[0].n;
  it.draft('first@pots.example');
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });
  await it.owner.query('DROP TABLE tarvo_email_prospects; TRUNCATE tarvo_email_messages');
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });
  it.draft('dropped@pots.example');
  const { syncing, release } = await held(it);
  await it.owner.query('DROP TABLE tarvo_email_prospects');
  await release();
  expect(await syncing).toMatchObject({ ok: false, error: expect.stringContaining('does not exist') });
  expect(await it.sync()).toEqual({ ok: true, pushed: 3 });
  // The owner may add columns.
  await it.owner.query('ALTER TABLE tarvo_email_prospects ADD COLUMN mine text');
  it.draft('second@pots.example');
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });
  expect(await count()).toBe(3);

  const other = `db${++databases}`;
  await server.query(`CREATE DATABASE ${other}`);
  await it.ask('set-supabase-settings', { connString: server.address(other) });
  it.draft('third@pots.example');
  expect(await it.sync()).toEqual({ ok: true, pushed: 8 });
  await it.ask('set-supabase-settings', { connString: it.address });
  expect(await it.sync()).toEqual({ ok: true, pushed: 8 });
  expect(await count()).toBe(4);

  await it.owner.query('ALTER TABLE tarvo_email_prospects DROP COLUMN phone');
  it.draft('fourth@pots.example');
  expect(await it.sync()).toMatchObject({ ok: false, error: expect.stringContaining('"phone"') });
});

test('people, messages and actions of other agents arrive too, each once', async () => {
  const it = await connected();
  const outreach = openOutreach(it.store.userDataDir);
  onTestFinished(outreach.close);
  outreach.upsertProspect({ handle: 'bo', displayName: 'Bo', profile: { bio: 'Pots' }, dmOpen: true });
  outreach.insertDraft({ agentId: 'agent-1', handle: 'bo', draft: 'Hi Bo' });
  const file = it.store.getStateFile('agent-1', 'twitter');
  const log = (...entries: object[]) =>
    writeFileSync(file, JSON.stringify({ date: '2026-01-01', log: entries }));
  const reply = {
    type: 'reply',
    at: '2026-01-01T10:00:00.000Z',
    reply: 'Nice pot',
    tweetUrl: 'https://x.com/1',
  };
  log(reply, reply, { type: 'post', tweet: 'x'.repeat(30_000) });
  writeFileSync(it.store.getStateFile('other', 'twitter'), JSON.stringify({ log: [reply] }));
  expect(await it.sync()).toEqual({ ok: true, pushed: 4 });

  expect(await it.rows('SELECT handle, display_name, profile, dm_open FROM tarvo_dm_prospects')).toEqual([
    ['bo', 'Bo', { bio: 'Pots' }, true],
  ]);
  expect(await it.rows('SELECT id, agent_id, handle, draft FROM tarvo_dm_messages')).toEqual([
    ['dm-1', 'agent-1', 'bo', 'Hi Bo'],
  ]);
  const actions = () =>
    it.rows(
      'SELECT agent_id, platform, type, left(content, 8), url, at FROM tarvo_social_actions ORDER BY at',
    );
  const copied = ['agent-1', 'twitter', 'reply', 'Nice pot', 'https://x.com/1', new Date(reply.at)];
  expect(await actions()).toEqual([copied, ['agent-1', 'twitter', 'post', 'xxxxxxxx', null, null]]);
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });

  // The next day has the same number of entries.
  const next = '2026-01-02T10:00:00.000Z';
  log(...['Blue', 'Red', 'Green'].map((reply) => ({ type: 'reply', at: next, reply })));
  expect(await it.sync()).toEqual({ ok: true, pushed: 5 });
  expect(await actions()).toHaveLength(5);
});

test('data that is switched off is not copied, and disconnecting ends a sync at once', async () => {
  const it = await connected();
  for (let index = 0; index < 500; index++) it.draft(`p${index}@pots.example`);
  await it.ask('set-supabase-settings', { tables: { dm: true } });
  expect(await it.sync()).toEqual({ ok: true, pushed: 0 });

  for (const takeBack of [
    () => it.ask('set-supabase-settings', { tables: { social: true } }),
    () => it.ask('clear-supabase-settings', undefined),
  ]) {
    await it.ask('set-supabase-settings', { tables: { email: true, social: true } });
    const { syncing, release } = await held(it);
    expect(await it.sync()).toEqual({ ok: false, error: 'A sync is already running' });
    expect(await takeBack()).toEqual({ ok: true });
    expect(await syncing).toMatchObject({ ok: false, error: expect.stringContaining('during the sync') });
    expect(await it.view()).toMatchObject({ lastError: null });
    await release();
  }
  // Two statements that had already been sent may still have been executed.
  const [[there]] = await it.rows('SELECT count(*)::int FROM tarvo_email_prospects');
  expect(there).toBeLessThanOrEqual(400);
  expect(await it.sync()).toEqual({ ok: false, error: 'Supabase is not configured' });
});

/** Starts a sync that has to wait, because the owner has locked the first table. */
async function held({ owner, sync }: Awaited<ReturnType<typeof connected>>) {
  await owner.query('BEGIN; LOCK TABLE tarvo_email_prospects IN SHARE MODE');
  const syncing = sync();
  const waits = `SELECT 1 FROM pg_locks WHERE NOT granted AND mode = 'RowExclusiveLock'`;
  await vi.waitUntil(async () => (await server.query(waits)).length > 0, { timeout: 280_000 });
  return { syncing, release: () => owner.query('COMMIT') };
}

test('a slow, silent or full server is reported, and the next sync continues', async () => {
  const it = await connected({ timeouts: { statementMs: 500, silenceMs: 2_000 } });
  it.draft('bo@pots.example');
  await it.ask('test-supabase', {});

  const slow = await held(it);
  expect(await slow.syncing).toMatchObject({
    ok: false,
    error: expect.stringContaining('statement timeout'),
  });
  await slow.release();

  const silent = await held(it);
  server.wire.hush();
  expect(await silent.syncing).toMatchObject({ error: 'The database has stopped answering.' });
  server.wire.cut();
  await silent.release();

  await it.owner.query(`
    CREATE FUNCTION full_disk() RETURNS trigger LANGUAGE plpgsql AS
      $$ BEGIN RAISE EXCEPTION 'No space left on device' USING ERRCODE = 'disk_full'; END $$;
    CREATE TRIGGER full_disk BEFORE INSERT ON tarvo_email_messages EXECUTE FUNCTION full_disk()`);
  expect(await it.sync()).toMatchObject({ ok: false, error: 'No space left on device' });
  expect((await it.view())?.lastError).toBe('No space left on device');
  await it.owner.query('DROP FUNCTION full_disk CASCADE');

  const mute = createServer().listen(0, 'localhost');
  await once(mute, 'listening');
  onTestFinished(() => void mute.close());
  const connString = `postgres://localhost:${(mute.address() as AddressInfo).port}`;
  const hasty = integrationsFor({ timeouts: { connectMs: 200 } });
  expect(await hasty.ask('test-supabase', { connString })).toMatchObject({
    error: 'The database did not answer in time.',
  });

  const crowd: Awaited<ReturnType<typeof server.connect>>[] = [];
  await expect(async () => {
    for (;;) crowd.push(await server.connect());
  }).rejects.toThrow();
  expect(await it.sync()).toMatchObject({ ok: false, error: 'sorry, too many clients already' });
  for (const client of crowd) await client.end();
  await vi.waitUntil(async () => (await it.sync()).ok, { timeout: 280_000 });
  await compare(it);
});

test('write access to the tables is enough, and a missing one is reported at once', async () => {
  const it = await connected();
  await it.owner.query(`CREATE ROLE guest LOGIN PASSWORD 'guest'`);
  const connString = it.address.replace(/owner:.*@localhost/, 'guest:guest@localhost');
  const test = () => it.ask('test-supabase', { connString });
  const refused = (what: string) => ({
    ok: false,
    error: expect.stringContaining(`permission denied for ${what}`),
  });
  expect(await test()).toEqual(refused('schema public'));
  await it.ask('test-supabase', {});
  expect(await test()).toEqual(refused('table tarvo_email_prospects'));
  await it.owner.query('GRANT SELECT, INSERT, UPDATE ON ALL TABLES IN SCHEMA public TO guest');
  expect(await test()).toEqual({ ok: true, host: 'localhost' });
  await it.ask('set-supabase-settings', { connString });
  it.draft('bo@pots.example');
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });

  // The user's own schema, which is given in the connection string.
  await it.owner.query('CREATE SCHEMA shop AUTHORIZATION guest');
  await it.ask('set-supabase-settings', { connString: `${connString}&options=-c%20search_path%3Dshop` });
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });
  expect(await it.rows('SELECT count(*)::int FROM shop.tarvo_email_prospects')).toEqual([[1]]);
});

test('only the right server gets the password', async () => {
  const it = await connected();
  const test = (connString: string) => it.ask('test-supabase', { connString });
  const [bare, certificate] = it.address.split('?');
  expect(await test(bare)).toMatchObject({
    ok: false,
    error: expect.stringMatching(/ \(self-signed certificate\)\. .*sslrootcert/),
  });
  expect(await test(`${bare}?sslrootcert=/gone.pem`)).toMatchObject({
    error: 'The certificate that the connection string names cannot be read: /gone.pem',
  });
  const elsewhere = it.address.replace('localhost', '127.0.0.1');
  expect(await test(elsewhere)).toMatchObject({ ok: false, error: expect.stringContaining('IP: 127.0.0.1') });
  await server.query('ALTER SYSTEM SET ssl = off');
  await server.query('SELECT pg_reload_conf()');
  const inTheClear = `${bare}?sslmode=disable&ssl=0&${certificate}`;
  await vi.waitFor(async () =>
    expect(await test(inTheClear)).toMatchObject({ error: 'The server does not support SSL connections' }),
  );
  await server.query('ALTER SYSTEM RESET ssl');
  await server.query('SELECT pg_reload_conf()');
  await vi.waitFor(async () => expect(await test(inTheClear)).toEqual({ ok: true, host: 'localhost' }));
  expect(await test(it.address.replace('p@ss', 'pass'))).toMatchObject({
    error: 'password authentication failed for user "owner"',
  });
});

test('new tables are hidden from visitors of a web site who may read all tables', async () => {
  await server.query('CREATE ROLE anon');
  const it = await connected();
  it.draft('bo@pots.example');
  expect(await it.sync()).toEqual({ ok: true, pushed: 2 });
  await it.owner.query('GRANT SELECT ON ALL TABLES IN SCHEMA public TO anon; SET ROLE anon');
  expect(await it.rows('SELECT * FROM tarvo_email_prospects')).toEqual([]);
  // The owner may give others access to a table.
  await it.owner.query('RESET ROLE; ALTER TABLE tarvo_email_prospects DISABLE ROW LEVEL SECURITY');
  expect(await it.sync()).toEqual({ ok: true, pushed: 0 });
  await it.owner.query('SET ROLE anon');
  expect(await it.rows('SELECT email FROM tarvo_email_prospects')).toEqual([['bo@pots.example']]);
});

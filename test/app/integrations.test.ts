/*
 * Connects the application to outside services through its Integrations window: a Postgres
 * database, a Clay table and Hunter for finding addresses. The local stores are filled directly,
 * the application is started on the same directory, and the results are compared with what the
 * doubles received. The first test breaks a sync twice, by cutting the connection and by killing
 * the process, and expects the next sync to complete the copy. The second processes a list one row
 * at a time, with a working key and then with one at its limit. Both look for leaked secrets in
 * the output.
 */
import { writeFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openEmailStore } from '../../src/email/email.ts';
import { openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { createClay } from '../doubles/clay.ts';
import { startKeyring } from '../doubles/keyring.ts';
import { startLlm } from '../doubles/llm.ts';
import { startPostgres } from '../doubles/postgres.ts';
import { createProspects } from '../doubles/prospects/prospects.ts';
import { serveSites } from '../doubles/sites.ts';
import { MAILBOX } from '../email/store/mailbox.ts';
import { type Application, filesWith, startApplication, TIMEOUT, temporaryUserData } from './application.ts';
import { PACE } from './logged-in.ts';

const AGENT: Agent = {
  id: 'shop',
  personaName: 'Shop',
  platform: 'email-outreach',
  icpDescription: 'Cafés',
  isOutreachProfile: true,
};
const PEOPLE = 2000;
/**
 * A file URL, because it is handed to Node as an --import option and must resolve whatever
 * directory the application runs in.
 */
const OUTSIDE = pathToFileURL(`${import.meta.dirname}/../doubles/outside-here.ts`);

/**
 * Waits for a field of the window, so callers can fill in the form straight afterwards.
 */
async function openIntegrations({ page }: Application): Promise<void> {
  await page.locator('#btn-profile').click();
  await page.locator('[role=menuitem]::-p-text(Integrations)').click();
  await page.locator('#finder-service').wait();
}

/** Adds people, e-mails and messages to them, a list of companies, and what an agent did on X. */
function fill(userDataDir: string) {
  const db = openEmailStore(userDataDir);
  onTestFinished(db.close);
  const campaignId = db.createCampaign({
    agentId: AGENT.id,
    name: 'Cafés',
    source: 'csv',
  });
  db.insertListRows(campaignId, AGENT.id, [{ rowIndex: 0, company: 'Café Zoë', domain: 'zoe.example' }]);
  // Adds one person and one draft addressed to them. It is also returned, so that a test can add
  // somebody while the application is running.
  const write = (index: number) => {
    const prospectId = db.upsertProspect({ email: `person${index}@cafe.example`, research: { index } });
    db.insertDraft({ campaignId, agentId: AGENT.id, prospectId, subject: `Coffee ${index}`, bodyText: 'Hi' });
  };
  // One transaction commits the 2000 people and their drafts together instead of paying for a
  // commit per write.
  db.getDb().transaction(() => {
    for (let index = 0; index < PEOPLE; index++) write(index);
  });
  const outreach = openOutreach(userDataDir);
  outreach.upsertProspect({ handle: 'zoe', displayName: 'Zoë' });
  outreach.insertDraft({ agentId: 'agent-x', handle: 'zoe', draft: 'Hi Zoë' });
  // This store is done with, whereas db stays open: the test goes on writing and reading through
  // it next to the application.
  outreach.close();
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  store.saveAgents([AGENT]);
  // The agent agent-x is not among the saved agents; it exists only in its state file and its
  // draft. Its one log entry must still arrive as a row in tarvo_social_actions.
  const log = [{ type: 'reply', at: '2026-01-01T10:00:00.000Z', reply: 'Nice cup' }];
  writeFileSync(store.getStateFile('agent-x', 'twitter'), JSON.stringify({ date: '2026-01-01', log }));
  return { db, write };
}

test('a database is connected, filled, interrupted, resumed and disconnected, and a list is sent to a Clay table', async () => {
  const clay = createClay();
  const [postgres, sites, keyring] = await Promise.all([
    startPostgres(),
    serveSites({ 'clay.com': clay.site }),
    startKeyring(),
  ]);
  for (const { close } of [postgres, sites, keyring]) onTestFinished(() => close());
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const { db, write } = fill(userDataDir);
  // Both starts share the directory and the keyring. After the kill, Sync now works without the
  // address of the database being typed in again.
  const start = () =>
    startApplication({
      userDataDir,
      env: {
        ...keyring.env,
        NODE_OPTIONS: `--import=${OUTSIDE}`,
        TARVO_TEST_OUTSIDE: JSON.stringify({ port: sites.port, names: sites.names }),
      },
    });
  let app = await start();
  await app.signIn();
  await openIntegrations(app);
  // By default Puppeteer waits until an element has stopped moving before it clicks; that is
  // turned off here. The page is looked up at each call, so the helper still works after app has
  // been replaced.
  const press = (label: string) =>
    app.page
      .locator(`#integrations-modal button::-p-text(${label})`)
      .setWaitForStableBoundingBox(false)
      .click();
  const says = (section: string, text: string) =>
    app.page.locator(`section[aria-labelledby=${section}-title] .status::-p-text(${text})`).wait();

  await app.page.locator('#database-connString').fill(postgres.address());
  await press('Test connection');
  await says('database', '✓ Connected to localhost — tables ready');
  await app.page.locator('section[aria-labelledby=database-title] button.primary').click();
  await says('database', '✓ Saved');

  // The owner of the database locks the second table. Then the connection breaks, or the application crashes.
  const watcher = await postgres.connect();
  onTestFinished(() => watcher.end());
  // An INSERT needs a RowExclusiveLock, which conflicts with the SHARE lock taken below. A row
  // here that is not granted therefore means that the sync has reached the locked table and is
  // stuck.
  const waiting = `SELECT 1 FROM pg_locks WHERE NOT granted AND mode = 'RowExclusiveLock'`;
  // The lock has to be held before the button is pressed, or the sync could slip past. The
  // transaction stays open on return, with the sync stopped between the first table and the
  // second, and the caller has to COMMIT to release it.
  const syncUntilHeld = async () => {
    await postgres.query('BEGIN; LOCK TABLE tarvo_email_messages IN SHARE MODE');
    await press('Sync now');
    await vi.waitUntil(async () => (await watcher.query(waiting)).rowCount, TIMEOUT);
  };
  await syncUntilHeld();
  postgres.wire.cut();
  await says('database', '✕ The connection to the database broke off.');
  await postgres.query('COMMIT');
  // Person 2000 is added between the two broken syncs, so the copy must end up with 2001 people. A
  // sync that only repeated its earlier work would miss this one.
  write(PEOPLE);
  await syncUntilHeld();
  await app.kill();
  await postgres.query('COMMIT');
  app = await start();
  await openIntegrations(app);
  await press('Sync now');
  await says('database', '✓ Synced');

  // The "C" collation sorts by bytes. The rows are compared in order, and a collation that depends
  // on the language could sort the same ids differently from the local database.
  const everybody = 'SELECT email, research FROM tarvo_email_prospects ORDER BY id COLLATE "C"';
  // The local column holds research as JSON text while Postgres returns it as an object, so the
  // text is parsed before comparing. Missing, doubled or changed people would each make this fail.
  expect(await postgres.query(everybody)).toEqual(
    db
      .getDb()
      .all<{ email: string; research: string }>(
        'SELECT email, research_json AS research FROM prospects ORDER BY id',
      )
      .map((row) => ({ ...row, research: JSON.parse(row.research) })),
  );
  const messages = (table: string) => `SELECT id, prospect_id, subject FROM ${table} ORDER BY id`;
  expect(await postgres.query(`${messages('tarvo_email_messages')} COLLATE "C"`)).toEqual(
    db.getDb().all(messages('messages')),
  );
  expect(await postgres.query('SELECT handle, draft FROM tarvo_dm_messages')).toEqual([
    { handle: 'zoe', draft: 'Hi Zoë' },
  ]);
  expect(await postgres.query('SELECT agent_id, content FROM tarvo_social_actions')).toEqual([
    { agent_id: 'agent-x', content: 'Nice cup' },
  ]);

  await press('Disconnect');
  await says('database', 'Disconnected');
  // Asked directly, without the window, the application refuses too: disconnecting has removed the
  // settings and not merely changed the display.
  expect(await app.ask('supabaseSyncNow')).toEqual({ ok: false, error: 'Supabase is not configured' });

  await press('+ Add Clay table');
  await app.page.locator('#clay-webhookUrl').fill(clay.webhookUrl);
  await app.page.locator('#clay-authToken').fill(clay.token);
  await press('Save table');
  await says('clay', '✓ Saved');
  await press('Done');
  await app.page.locator('nav button::-p-text(Outreach)').click();
  await app.page.locator('.campaign-card .open').click();
  await app.page.locator('.campaign-workspace [role=tab]::-p-text(Prospects)').click();
  await app.page.locator('button::-p-text(Send to Clay)').click();
  await app.page.locator('.toast::-p-text(Sent 1 row to Clay)').wait();
  // The list row held the bare domain zoe.example; Clay receives it as a web address with https in
  // front.
  expect(clay.rows).toMatchObject([{ company: 'Café Zoë', website: 'https://zoe.example' }]);

  await app.end();
  // Looked for after the application has ended, when it writes nothing more. Neither secret may
  // stand in plain text in its output or in a file of the user data.
  for (const secret of [postgres.password, clay.token]) {
    expect(app.output()).not.toContain(secret);
    expect(filesWith(secret, userDataDir)).toEqual([]);
  }
});

test("people on a list are looked up with the user's own key, and the user is told when it is used up", async () => {
  const { finders, sites: world } = createProspects();
  // An address cannot be guessed from a name in Greek letters.
  finders.people['Νίκος Παππάς kawa.example'] = { email: 'n.pappas@kawa.example', score: 91 };
  // The question about the website comes first and is recognised by its system prompt. It confirms
  // the domain but yields no address, so the address has to come from the finder service. The
  // other prompts ask for a score or for the e-mail itself.
  const llm = await startLlm(({ system, user }) => {
    if (system.includes('"ownsDomain"')) return '{"name": null, "addresses": [], "ownsDomain": true}';
    return user.includes('Score this prospect')
      ? '{"score": 80, "reasoning": "Drinks coffee."}'
      : '{"subject": "Coffee at noon", "body": "Hi Νίκος,\\n\\nwho brews the coffee at Kawa today?"}';
  });
  const [sites, keyring] = await Promise.all([
    serveSites({ ...world, 'kawa.example': () => '<h1>Kawa</h1><p>We serve coffee all day long.</p>' }),
    startKeyring(),
  ]);
  for (const { close } of [llm, sites, keyring]) onTestFinished(() => close());
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  store.saveAgents([AGENT]);
  store.saveDefaults({ ai: { aiProvider: 'ollama', ollamaModel: 'qwen3:14b' } });
  const db = openEmailStore(userDataDir);
  onTestFinished(db.close);
  // The mailbox is marked as verified in the store itself, because the test starts no mail server
  // to verify it against.
  db.setAccountVerified(db.saveAccount(MAILBOX));
  const agentId = AGENT.id;
  const campaignId = db.createCampaign({ agentId, name: 'Cafés', source: 'csv' });
  const app = await startApplication({
    userDataDir,
    env: {
      ...keyring.env,
      TARVO_PROVIDERS_URL: llm.url,
      NODE_OPTIONS: `--import=${PACE} --import=${OUTSIDE}`,
      TARVO_TEST_OUTSIDE: JSON.stringify({ port: sites.port, names: sites.names }),
    },
  });
  await app.signIn();
  const { page } = app;
  const finder = 'section[aria-labelledby=finder-title]';
  // Adds one row, has the list processed and waits until the row is neither pending nor
  // processing. Both calls use row index 0, so the row is found again by its name. If it were
  // missing, the wait would end at once and the undefined result would fail the caller's match.
  const process = async (contactName: string) => {
    db.insertListRows(campaignId, agentId, [{ rowIndex: 0, contactName, domain: 'kawa.example' }]);
    expect(await app.ask('emailListProcess', { agentId, campaignId })).toMatchObject({ ok: true });
    const row = () => db.listRows(campaignId).find((one) => one.contactName === contactName);
    await vi.waitUntil(() => !['pending', 'processing'].includes(row()?.status ?? ''), TIMEOUT);
    return row();
  };

  await openIntegrations(app);
  await page.select('#finder-service', 'hunter');
  await page.locator('#finder-apiKey').fill(finders.key);
  await page.locator(`${finder} button::-p-text(Save)`).click();
  await page.locator(`${finder} .status::-p-text(✓ Saved)`).wait();
  await page.locator('#integrations-modal button::-p-text(Done)').click();
  expect(await process('Νίκος Παππάς')).toMatchObject({
    status: 'drafted',
    foundEmail: 'n.pappas@kawa.example',
  });
  // One person has been looked up, and exactly one lookup was paid for.
  expect(finders.paid).toBe(1);

  // From here on the service answers that the limit is reached. The same reason must show in two
  // places: on the failed row, and in the Integrations window when it is next opened.
  finders.trouble = 'limited';
  const reason = 'Hunter lookup failed: You have reached the limit';
  expect(await process('Ελένη Δούκα')).toMatchObject({ status: 'failed', failReason: reason });
  await openIntegrations(app);
  await page.locator(`${finder} .status.bad::-p-text(${reason})`).wait();
  expect(app.output()).not.toContain(finders.key);
});

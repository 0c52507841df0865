/*
 * Drives the dialog for integrations on the real `main` page and checks both the texts it shows
 * and the requests it sends. In most tests a `stored` view plays the settings kept by the main
 * process: the answers to saving requests change it, and `getIntegrations` hands out its current
 * state, so a text seen after saving has made the whole round trip. The helpers that act on the
 * page go through the shared variable `main`, which `open` must have set first. Closing the page
 * after a test also reports script errors that happened during it.
 */
import { afterAll, afterEach, expect, test } from 'vitest';
import type { IntegrationsView } from '../../src/shared/shared.ts';
import { initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

/**
 * The browser and the built pages are shared by the tests below, and this await has them ready
 * before the first test starts.
 */
const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// `main` is still undefined if the very first `open` failed, hence the `?.`. The returned promise
// makes the runner wait, so an error collected by `close` fails the test.
afterEach(() => main?.close());

/**
 * A function instead of a constant, because the tests change the object they get and must not see
 * each other's changes.
 */
const nothingSet = (): IntegrationsView => ({
  enrichment: { provider: null, providers: {} },
  clay: { tables: [] },
  linkedinResearch: { enabled: false },
  supabase: {
    configured: false,
    hostHint: '',
    tables: { social: true, email: true, dm: true },
    autoSync: true,
    intervalMinutes: 30,
    lastSyncAt: null,
    lastError: null,
  },
});

/** `stored` may change while the dialog is open. */
async function open(stored: IntegrationsView, answers: Answers = {}) {
  // `getIntegrations` is answered by a function so that a request reads `stored` as it is at that
  // moment. The given answers are spread last and can therefore replace this one, which the last
  // test does to simulate a failure.
  main = await pages.open('main', {
    answers: { getIntegrations: () => ({ ok: true, ...structuredClone(stored) }), ...answers },
  });
  await main.send('init', initial([]));
  await show();
}

async function show() {
  // Kept apart from `open` so that a test can open the dialog a second time on the same page.
  // `click` waits for its element, so the menu may take its time to appear.
  await main.click('#btn-profile');
  await main.click('[role=menuitem]::-p-text(Integrations)');
}

/**
 * Finds a section by the id of its heading: 'clay' becomes `section[aria-labelledby=clay-title]`.
 * This keeps equal labels such as "Save" in different sections apart.
 */
const inSection = (title: string) => `section[aria-labelledby=${title}-title]`;
/**
 * The label may be just a part of the button's text, so it has to be specific enough within its
 * section.
 */
const press = (title: string, label: string) => main.click(`${inSection(title)} button::-p-text(${label})`);
/**
 * Waits until the status has this text, so it also serves as the point where the reply to a
 * request has been shown.
 */
const says = (title: string, text: string | RegExp) => main.reads(`${inSection(title)} .status`, text);
/**
 * Adds to what the field contains instead of replacing it, and fails at once if the field does not
 * exist yet.
 */
const type = (id: string, text: string) => main.page.type(`#${id}`, text);
/**
 * Returns the placeholder and the value as a pair, read immediately. A preceding step has to wait
 * until the page has been redrawn.
 */
const placeholder = (id: string) =>
  main.page.$eval(`#${id}`, (field) => [
    (field as HTMLInputElement).placeholder,
    (field as HTMLInputElement).value,
  ]);

test('a service that finds addresses is switched on, tested and switched off', async () => {
  const stored = nothingSet();
  await open(stored, {
    testEnrichment: ({ apiKey }) =>
      apiKey
        ? { ok: true, account: 'ada@shop.example', used: 3, available: 25 }
        : { ok: false, error: 'Enter an API key first' },
    // Stores the choice the way the dialog will read it back: 'apollo' gives `providers: { apollo:
    // setup }`, and null gives an empty object. The hint is fixed and does not depend on the typed
    // key.
    setEnrichmentSettings({ provider }) {
      const setup = { hasKey: true, keyHint: '…wxyz', dailyCap: 20, callsToday: 2, trouble: '' };
      stored.enrichment = { provider, providers: provider ? { [provider]: setup } : {} };
      return { ok: true };
    },
  });
  await press('finder', 'Test key');
  await says('finder', '✕ Enter an API key first');
  await type('finder-apiKey', 'key');
  // A key without a provider must not be sent. The exact list of `setEnrichmentSettings` calls
  // further down would contain this attempt too.
  await press('finder', 'Save');
  await says('finder', '✕ Choose the provider of this key first');
  await main.page.select('#finder-service', 'hunter');
  // Choosing a provider for the first time keeps the typed key, but changing from one provider to
  // another empties the field, so that a key does not end up with the wrong service.
  expect(await placeholder('finder-apiKey')).toEqual(['Your Hunter.io API key', 'key']);
  await main.page.select('#finder-service', 'apollo');
  expect(await placeholder('finder-apiKey')).toEqual(['Your Apollo.io API key', '']);
  // The spaces around the key must be gone in the request that is checked below.
  await type('finder-apiKey', ' key-wxyz ');
  await press('finder', 'Test key');
  await says('finder', '✓ Connected as ada@shop.example — 3/25 lookups used');

  // Saving one section keeps what was typed in another.
  await type('database-connString', 'postgres');
  await press('finder', 'Save');
  await says('finder', '✓ Saved');
  // The daily cap was not touched in this test, so 50 is what the page sends by itself.
  expect(await main.called('setEnrichmentSettings')).toEqual([
    { provider: 'apollo', apiKey: 'key-wxyz', dailyCap: 50 },
  ]);
  expect(await placeholder('finder-apiKey')).toEqual(['Key saved (…wxyz) — enter to replace', '']);
  expect((await placeholder('database-connString'))[1]).toBe('postgres');

  await main.page.select('#finder-service', '');
  await main.reads(`${inSection('finder')} .remark`, /will be removed/);
  await press('finder', 'Save');
  await says('finder', 'Email finder turned off');
  // Waits for the second call and looks at that one; its other fields do not matter here.
  expect((await main.called('setEnrichmentSettings', 2))[1]).toMatchObject({ provider: null });
});

test('a key that was refused during a run is reported', async () => {
  const stored = nothingSet();
  const trouble = 'Hunter lookup failed: You have reached the limit';
  // Both providers have the same 7 calls and differ only in `trouble`. The status must therefore
  // prefer the trouble to the number of lookups, and must follow the selected provider.
  const hunter = { hasKey: true, keyHint: '…wxyz', dailyCap: 50, callsToday: 7, trouble };
  const apollo = { ...hunter, trouble: '' };
  stored.enrichment = { provider: 'hunter', providers: { hunter, apollo } };
  await open(stored);
  await says('finder', `✕ ${trouble}`);
  await main.page.select('#finder-service', 'apollo');
  await says('finder', '7 lookups used today');
});

test('Clay tables are added, tested, changed and removed', async () => {
  const stored = nothingSet();
  await open(stored, {
    setClaySettings({ name, webhookUrl }) {
      // An empty name is filled in here, so the name "Clay table 1" shown later must come from the
      // stored view and not from the form.
      stored.clay.tables = [{ id: 'clay-1', name: name || 'Clay table 1', webhookUrl, hasToken: true }];
      return { ok: true };
    },
    deleteClayTable() {
      stored.clay.tables = [];
      return { ok: true };
    },
  });
  await press('clay', '+ Add Clay table');
  await press('clay', 'Send test row');
  await says('clay', '✕ Enter a Clay webhook URL first');
  await type('clay-webhookUrl', 'https://clay.example/hook');
  await type('clay-authToken', 'token');
  // Answers are looked up at the time of a request, so this one takes effect without reopening the
  // page.
  main.answers.testClay = { ok: true };
  await press('clay', 'Send test row');
  await says('clay', '✓ Test row sent — check your Clay table');
  await press('clay', 'Save table');
  await says('clay', '✓ Saved');
  // A new table without an address is not confused with the first one.
  await press('clay', '+ Add Clay table');
  await press('clay', 'Send test row');
  await says('clay', '✕ Enter a Clay webhook URL first');
  await press('clay', 'Cancel');
  await main.reads('.tables li', 'Clay table 1 https://clay.example/hook… Edit');

  await press('clay', 'Edit');
  expect(await placeholder('clay-authToken')).toEqual(['Token saved — enter to replace', '']);
  // Appended to the existing name. If the page inserted names as markup, the `<b>` would be
  // missing from the text that is read below.
  await type('clay-name', ' <b>');
  await press('clay', 'Save table');
  await main.reads('.tables b', 'Clay table 1 <b>');
  const webhookUrl = 'https://clay.example/hook';
  // The first call has no `tableId`, since the table is new. The second has no `authToken`, since
  // the field was left empty and the saved token is to stay.
  expect(await main.called('setClaySettings')).toEqual([
    { webhookUrl, authToken: 'token', name: '' },
    { tableId: 'clay-1', webhookUrl, name: 'Clay table 1 <b>' },
  ]);

  await main.click('button[aria-label="Remove Clay table 1 <b>"]');
  await main.reads('.question p', 'Remove Clay table "Clay table 1 <b>"?');
  await main.click('.question button::-p-text(Remove)');
  // The list as a whole disappears with its last table, so there is no text left to wait for.
  await main.page.waitForFunction(() => !document.querySelector('.tables'));
  expect(await main.called('deleteClayTable')).toEqual([{ tableId: 'clay-1' }]);
});

test('a database is connected, filled and disconnected, and automatic syncs are shown', async () => {
  const stored = nothingSet();
  await open(stored, {
    setSupabaseSettings({ connString }) {
      // An empty string is refused here, so the first "Save" below counts as a call although it
      // stores nothing.
      if (!connString) return { ok: false, error: 'Paste your Supabase connection string first' };
      Object.assign(stored.supabase, { configured: true, hostHint: 'db.example' });
      return { ok: true };
    },
    testSupabase: { ok: true, host: 'db.example' },
    supabaseSyncNow: { ok: false, error: 'A sync is already running' },
    clearSupabaseSettings() {
      Object.assign(stored.supabase, { configured: false, hostHint: '' });
      return { ok: true };
    },
  });
  await press('database', 'Save');
  await says('database', '✕ Paste your Supabase connection string first');
  await type('database-connString', 'postgresql://db.example');
  await press('database', 'Test connection');
  await says('database', '✓ Connected to db.example — tables ready. Press "Save" to keep it');
  // The connection string has been tested but not saved, so "Done" asks first. That "Keep editing"
  // loses nothing is shown by the string in the request further down.
  await main.click('#integrations-modal button::-p-text(Done)');
  await main.click('.question button::-p-text(Keep editing)');
  await main.gone('.question');
  await main.click('#database-dm');
  await press('database', 'Save');
  await says('database', '✓ Saved');
  // The second call is meant, because the first was the refused one. `dm` is false after the click
  // on its checkbox, which started as true.
  expect((await main.called('setSupabaseSettings', 2))[1]).toEqual({
    connString: 'postgresql://db.example',
    tables: { social: true, email: true, dm: false },
    autoSync: true,
  });
  expect(await placeholder('database-connString')).toEqual(['Connected (db.example) — paste to replace', '']);

  await press('database', 'Sync now');
  await says('database', '✕ A sync is already running');
  // Progress arrives as events and not as the reply to "Sync now", so it must also replace the
  // error that the reply left behind.
  await main.send('supabase-sync-status', { phase: 'syncing', pushed: 400 });
  await says('database', 'Syncing… 400 rows pushed');
  await main.send('supabase-sync-status', { phase: 'done', pushed: 512 });
  await says('database', '✓ Synced — 512 rows pushed');

  await main.click('#integrations-modal button::-p-text(Done)');
  await main.send('supabase-sync-status', { phase: 'error', pushed: 0, error: 'Full' });
  // If the connection string cannot be read on this computer, it can still be removed.
  Object.assign(stored.supabase, { configured: false, lastError: 'Full' });
  // Opening the dialog again makes it read `stored`, which was changed without any request from
  // the page.
  await show();
  await says('database', '✕ Last sync failed: Full');
  await press('database', 'Disconnect');
  await says('database', 'Disconnected');
  const buttons = await main.page.$$eval(`${inSection('database')} button`, (all) =>
    all.map(({ textContent }) => textContent),
  );
  // The exact list shows that "Disconnect" and "Sync now" are gone once nothing is connected or
  // left over.
  expect(buttons).toEqual(['Test connection', 'Save']);
});

test('settings that could not be read can be loaded again, and a switch shows the stored value', async () => {
  await open(nothingSet(), {
    getIntegrations: { ok: false, error: 'Broken' },
    setLinkedinResearch: { ok: false, error: 'No space left' },
  });
  await main.reads('#integrations-modal .notice p', 'What is connected could not be read.');
  // From here on the same request succeeds, so "Try again" can load the settings without reloading
  // the page.
  main.answers.getIntegrations = { ok: true, ...nothingSet() };
  await main.click('#integrations-modal button::-p-text(Try again)');
  await main.click('#research-enabled');
  await says('research', '✕ No space left');
  // The click itself ticks the box. After the refusal it must go back to the stored value, which
  // is off.
  expect(await main.page.$eval('#research-enabled', (box) => (box as HTMLInputElement).checked)).toBe(false);
});

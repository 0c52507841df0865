import { expect, test } from 'vitest';
import type { AgentDefaults } from '../../../src/shared/shared.ts';
import { box } from '../sending/box.ts';
import { integrationsFor } from './setup.ts';

const view = async ({ ask }: ReturnType<typeof integrationsFor>) => {
  const answer = await ask('get-integrations', undefined);
  if (!answer.ok) throw new Error(answer.error);
  return answer;
};

test('nothing is connected at first', async () => {
  const it = integrationsFor();
  expect(await view(it)).toEqual({
    ok: true,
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
  const config = { enrichmentDailyCap: 7 };
  expect(it.withIntegrations(config)).toEqual({ enrichmentDailyCap: 7, linkedinResearch: false });
});

test('keys for address services are kept until the user removes them all', async () => {
  const it = integrationsFor();
  const set = (payload: object) => it.ask('set-enrichment-settings', { provider: 'hunter', ...payload });
  expect(await set({})).toEqual({ ok: false, error: 'An API key is required' });
  await set({ apiKey: 'key-wxyz' });
  await set({ provider: 'apollo', apiKey: 'key-abcd', dailyCap: 9 });
  await set({ dailyCap: 5 });
  it.db.bumpEnrichment('hunter');
  expect((await view(it)).enrichment).toEqual({
    provider: 'hunter',
    providers: {
      hunter: { hasKey: true, keyHint: '…wxyz', dailyCap: 5, callsToday: 1, trouble: '' },
      apollo: { hasKey: true, keyHint: '…abcd', dailyCap: 9, callsToday: 0, trouble: '' },
    },
  });
  await it.ask('set-linkedin-research', { enabled: true });
  expect(it.withIntegrations({})).toEqual({
    enrichment: { provider: 'hunter', apiKey: 'key-wxyz' },
    enrichmentDailyCap: 5,
    linkedinResearch: true,
  });
  expect(it.store.loadDefaults().enrichment).toMatchObject({ provider: 'hunter', dailyCap: 5 });
  expect(JSON.stringify(it.store.loadDefaults())).not.toMatch(/wxyz|abcd/);

  await it.ask('set-enrichment-settings', { provider: null });
  expect((await view(it)).enrichment).toEqual({ provider: null, providers: {} });
  expect(it.store.loadDefaults()).not.toHaveProperty('enrichment');
});

test('settings of earlier versions are read, and encrypted with the next change', async () => {
  const it = integrationsFor();
  const clay = { webhookUrl: 'https://clay.example/hook', authToken: 'old-token' };
  it.store.saveDefaults({
    enrichment: { provider: 'apollo', apiKey: 'old-key' },
    integrations: { clay },
  } as AgentDefaults);
  const { enrichment, clay: shown } = await view(it);
  expect(enrichment).toMatchObject({
    provider: 'apollo',
    providers: { apollo: { keyHint: '…-key', dailyCap: 50 } },
  });
  expect(shown.tables).toEqual([
    { id: 'clay-1', name: 'My Clay table', webhookUrl: clay.webhookUrl, hasToken: true },
  ]);
  await it.ask('set-linkedin-research', { enabled: true });
  expect(JSON.stringify(it.store.loadDefaults())).not.toMatch(/old-/);
  expect(it.withIntegrations({}).enrichment).toEqual({ provider: 'apollo', apiKey: 'old-key' });
  expect((await view(it)).clay).toEqual(shown);
});

test('Clay tables are named, changed and removed', async () => {
  const it = integrationsFor();
  const set = (payload: object) =>
    it.ask('set-clay-settings', { name: '', webhookUrl: ' https://c.example ', ...payload });
  const tables = async () => (await view(it)).clay.tables;
  expect(await set({ webhookUrl: ' ' })).toEqual({ ok: false, error: "Enter the Clay table's webhook URL" });
  await set({ authToken: ' token ' });
  await set({ name: ' Founders ' });
  await set({ tableId: 'gone' });
  const [first, second, third] = await tables();
  expect([first, second, third].map(({ name, hasToken }) => [name, hasToken])).toEqual([
    ['Clay table 1', true],
    ['Founders', false],
    ['Clay table 3', false],
  ]);
  expect(new Set([first.id, second.id, third.id]).size).toBe(3);
  await set({ tableId: first.id, webhookUrl: 'https://d.example' });
  expect((await tables())[0]).toEqual({ ...first, webhookUrl: 'https://d.example' });
  await set({ tableId: first.id, name: 'Studios', authToken: ' ' });
  expect((await tables())[0]).toMatchObject({ name: 'Studios', hasToken: false });
  await it.ask('delete-clay-table', { tableId: second.id });
  expect((await tables()).map(({ id }) => id)).toEqual([first.id, third.id]);
});

test('a key that this computer cannot decrypt counts as missing, and affects nothing else', async () => {
  const it = integrationsFor();
  await it.ask('set-enrichment-settings', { provider: 'hunter', apiKey: 'key' });
  await it.ask('set-clay-settings', { name: 'Pots', webhookUrl: 'https://c.example', authToken: 'token' });
  await it.ask('set-supabase-settings', { connString: 'POSTGRESQL://ada:secret@db.example/pots' });
  expect((await view(it)).supabase).toMatchObject({ configured: true, hostHint: 'db.example' });
  const sealed = JSON.stringify(it.store.loadDefaults()).replaceAll(/(Enc":")[^"]+/g, '$1elsewhere');
  it.store.saveDefaults(JSON.parse(sealed));
  const { enrichment, clay, supabase } = await view(it);
  expect(enrichment.providers.hunter).toMatchObject({ hasKey: false, keyHint: null });
  expect(clay.tables[0].hasToken).toBe(false);
  expect(supabase).toMatchObject({
    configured: false,
    hostHint: 'db.example',
    lastError: expect.stringContaining('cannot be read on this computer'),
  });
  // The automatic sync does not try again and again.
  expect(it.jobs.map((job) => job.run())).toEqual([undefined]);
  expect(it.withIntegrations({})).toEqual({ linkedinResearch: false });
  expect(await it.ask('supabase-sync-now', undefined)).toMatchObject({
    error: 'The stored password cannot be read on this computer. Enter it again.',
  });
  expect(await it.ask('set-supabase-settings', { autoSync: false })).toMatchObject({ ok: false });
});

test('without a keychain nothing is written', async () => {
  const it = integrationsFor();
  const before = it.store.loadDefaults();
  box.available = false;
  try {
    const error =
      'Credential encryption is unavailable on this system. Email account cannot be saved securely.';
    for (const answer of [
      await it.ask('set-enrichment-settings', { provider: 'hunter', apiKey: 'key' }),
      await it.ask('set-clay-settings', { name: '', webhookUrl: 'https://c.example', authToken: 'token' }),
      await it.ask('set-supabase-settings', { connString: 'postgres://db.example' }),
    ]) {
      expect(answer).toEqual({ ok: false, error });
    }
  } finally {
    box.available = true;
  }
  expect(it.store.loadDefaults()).toEqual(before);
});

test('a database is not connected with an address of something else', async () => {
  const it = integrationsFor();
  const set = (connString?: string) => it.ask('set-supabase-settings', { connString });
  const refusal = {
    ok: false,
    error: 'That does not look like a Postgres connection string (postgresql://…)',
  };
  expect(await set('mysql://db.example')).toEqual(refusal);
  expect(await it.ask('test-supabase', { connString: 'https://db.example' })).toEqual(refusal);
  expect(await set()).toEqual({ ok: false, error: 'Paste your Supabase connection string first' });
  expect(await it.ask('test-supabase', {})).toEqual({ ok: false, error: 'No connection string configured' });
  expect(await it.ask('test-enrichment', { provider: 'hunter' })).toEqual({
    ok: false,
    error: 'Enter an API key first',
  });
});

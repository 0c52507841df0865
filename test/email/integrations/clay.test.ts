import { expect, onTestFinished, test } from 'vitest';
import { createClay } from '../../doubles/clay.ts';
import { openOutside } from '../../doubles/outside.ts';
import { serveSites } from '../../doubles/sites.ts';
import { integrationsFor } from './setup.ts';

async function withClay() {
  const clay = createClay();
  const sites = await serveSites({ 'clay.com': clay.site });
  onTestFinished(sites.close);
  onTestFinished(openOutside(sites).close);
  const user = integrationsFor({ pauseMs: 1 });
  const table = { name: 'Pots', webhookUrl: clay.webhookUrl, authToken: clay.token };
  return {
    ...user,
    clay,
    table,
    push: (more: object = {}) =>
      user.ask('clay-push-rows', { agentId: 'a', campaignId: user.campaignId, ...more }),
  };
}

test('rows of a list are added to the table, and a refused one does not stop the others', async () => {
  const { clay, ask, push, table, db, host, campaignId } = await withClay();
  expect(await push()).toEqual({ ok: false, error: 'Set up a Clay table in Integrations first' });
  await ask('set-clay-settings', table);
  expect(await push()).toEqual({ ok: false, error: 'No rows to push' });

  db.insertListRows(campaignId, 'a', [
    { rowIndex: 0, company: 'Pots', domain: 'pots.example', contactName: ' Ana  Maria  de  Sá ' },
    { rowIndex: 1, company: 'half \uD83D' },
    { rowIndex: 2, contactEmail: 'bo@pots.example', status: 'failed' },
  ]);
  const [first, , last] = db.listRows(campaignId);
  db.setListRowResult(last.id, {
    status: 'failed',
    icpScore: 0,
    foundName: 'Bo',
    foundEmail: 'bo@cafe.example',
  });
  clay.refusals.push({ status: 500, body: 'x'.repeat(300) });
  expect(await push()).toEqual({ ok: true, pushed: 2, failed: 1 });
  expect(host.trackEvent).toHaveBeenCalledWith('clay_rows_pushed', { agent_id: 'a', pushed: 2, failed: 1 });
  expect(clay.rows).toMatchObject([
    { company: 'half \uFFFD', domain: '', website: '', first_name: '', full_name: '', icp_score: '' },
    { tarvo_id: last.id, full_name: 'Bo', email: 'bo@cafe.example', icp_score: 0, source: 'tarvo-ai' },
  ]);

  clay.rows.length = 0;
  expect(await push({ rowIds: [first.id, last.id], statuses: ['pending'] })).toMatchObject({ pushed: 1 });
  expect(clay.rows).toMatchObject([
    { website: 'https://pots.example', first_name: 'Ana', last_name: 'Maria de Sá', icp_score: '' },
  ]);
  expect(await push({ rowIds: ['gone'] })).toEqual({ ok: false, error: 'No rows to push' });
  clay.refusals.push({ status: 429 });
  expect(await push({ rowIds: [first.id] })).toEqual({ ok: false, error: 'Webhook returned HTTP 429' });
});

test('a table that refuses everything is soon given up', async () => {
  const { clay, ask, push, table, db, campaignId } = await withClay();
  await ask('set-clay-settings', table);
  const rows = Array.from({ length: 30 }, (_, rowIndex) => ({ rowIndex, company: `Pots ${rowIndex}` }));
  db.insertListRows(campaignId, 'a', rows);
  const busy = { status: 429, body: 'Slow down' };
  clay.refusals.push(...Array(1000).fill(busy));
  expect(await push()).toEqual({ ok: false, error: 'Webhook returned HTTP 429: Slow down' });
  expect(clay.tokens).toHaveLength(10);
  // If the service is only sometimes busy, or refuses some rows, it still gets the others.
  clay.refusals = [...Array(9).fill(busy), ...Array(12).fill({ status: 422 })];
  expect(await push()).toEqual({ ok: true, pushed: 9, failed: 21 });
});

test('a table is tested with the typed values, and its token is sent nowhere else', async () => {
  const { clay, ask, table } = await withClay();
  const tryOut = (payload: object) => ask('test-clay', payload);
  expect(await tryOut({})).toEqual({ ok: false, error: 'Enter a Clay webhook URL first' });
  expect(await tryOut({ webhookUrl: 'http://clay.com/' })).toMatchObject({
    error: 'Webhook URL must be https',
  });
  expect(await tryOut({ webhookUrl: 'pots' })).toMatchObject({ error: 'Invalid webhook URL' });
  expect(await tryOut({ webhookUrl: clay.webhookUrl, authToken: 'guess' })).toMatchObject({
    error: 'Webhook returned HTTP 401: Wrong token',
  });

  await ask('set-clay-settings', table);
  expect(await tryOut({})).toEqual({ ok: true });
  expect(clay.rows).toMatchObject([{ company: 'Tarvo AI (test row)', source: 'tarvo-test' }]);
  clay.tokens.length = 0;
  const elsewhere = clay.webhookUrl.replace('northwind', 'other');
  await tryOut({ webhookUrl: elsewhere });
  await tryOut({ webhookUrl: elsewhere, tableId: 'gone' });
  expect(clay.tokens).toEqual([undefined, undefined]);
});

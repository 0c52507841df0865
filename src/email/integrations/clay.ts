// Sends rows of a list to a Clay table through its webhook. Each row contains its id, so that the table can
// later be exported and imported here without creating duplicates.

import { exchange, withoutSecret } from '../../generation/generation.ts';
import {
  type AnswerOf,
  answerTo,
  type ClayTable,
  type Handlers,
  type ListRow,
  messageOf,
  type PayloadOf,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { EmailStore } from '../store/store.ts';
import type { IntegrationStore } from './settings.ts';

export interface ClayServices {
  db: Pick<EmailStore, 'listRowsPage'>;
  settings: IntegrationStore;
  /** The pause between two rows, so that the table does not refuse them for arriving too fast. */
  pauseMs?: number;
}

/** The table's address, with its decrypted token. */
export interface ClayTarget {
  webhookUrl: string;
  authToken: string;
}

const PAUSE_MS = 250;
const TIMEOUT_MS = 15_000;
const LONGEST_ANSWER = 100_000;
const MAX_ROWS = 500;
/** After this many refusals in a row, the rest is not sent, since each refusal takes time. */
const MAX_REFUSALS = 10;

export function clayRequests(host: Host, { db, settings, pauseMs = PAUSE_MS }: ClayServices): Handlers {
  const targetOf = (table: ClayTable): ClayTarget => ({
    webhookUrl: table.webhookUrl,
    authToken: settings.tokenOf(table),
  });

  async function push(payload: PayloadOf<'clay-push-rows'>): Promise<AnswerOf<'clay-push-rows'>> {
    const { agentId, campaignId, statuses, rowIds, tableId } = payload;
    const table = settings.getClayTable(tableId);
    if (!table) return { ok: false, error: 'Set up a Clay table in Integrations first' };
    const { rows } = db.listRowsPage(campaignId, { statuses, limit: MAX_ROWS });
    const chosen = rowIds?.length ? rows.filter(({ id }) => rowIds.includes(id)) : rows;
    if (chosen.length === 0) return { ok: false, error: 'No rows to push' };
    const { pushed, failed, errors } = await pushRowsToClay(chosen.map(clayRow), targetOf(table), pauseMs);
    host.trackEvent('clay_rows_pushed', { agent_id: agentId, pushed, failed });
    if (pushed === 0) return { ok: false, error: errors[0] || 'All rows failed to push' };
    return { ok: true, pushed, failed };
  }

  async function test(payload: PayloadOf<'test-clay'>): Promise<AnswerOf<'test-clay'>> {
    const { tableId, webhookUrl, authToken } = payload;
    const table = settings.getClayTable(tableId);
    const url = (webhookUrl || table?.webhookUrl || '').trim();
    if (!url) return { ok: false, error: 'Enter a Clay webhook URL first' };
    // A stored token is only sent to the address of its own table.
    const isItsOwn = table && (table.id === tableId || table.webhookUrl.trim() === url);
    const token = authToken ?? (isItsOwn ? settings.tokenOf(table) : '');
    const target = { webhookUrl: url, authToken: token.trim() };
    const { pushed, errors } = await pushRowsToClay([sampleRow()], target);
    return pushed ? { ok: true } : { ok: false, error: errors[0] || 'Webhook rejected the test row' };
  }

  return {
    'clay-push-rows': (payload) => answerTo(push(payload)),
    'test-clay': (payload) => answerTo(test(payload)),
  };
}

/**
 * Sends one row after the other. A failed row does not stop the others, unless the table accepts none any
 * more.
 */
async function pushRowsToClay(
  rows: object[],
  { webhookUrl, authToken }: ClayTarget,
  pauseMs = PAUSE_MS,
): Promise<{ pushed: number; failed: number; errors: string[] }> {
  if (!webhookUrl) throw new Error('No Clay webhook URL configured');
  const headers: Record<string, string> = authToken ? { 'x-clay-webhook-auth': authToken } : {};
  const errors: string[] = [];
  let pushed = 0;
  let refusals = 0;
  for (const [index, row] of rows.entries()) {
    if (refusals === MAX_REFUSALS) break;
    if (index > 0) await new Promise((next) => setTimeout(next, pauseMs));
    try {
      await postJson(webhookUrl, row, headers);
      pushed++;
      refusals = 0;
    } catch (error) {
      errors.push(withoutSecret(messageOf(error), authToken));
      refusals = error instanceof RowRefused ? 0 : refusals + 1;
    }
  }
  return { pushed, failed: rows.length - pushed, errors: errors.slice(0, 3) };
}

/** Only this row was refused; the next one may be accepted. */
class RowRefused extends Error {}
const OF_ROW = new Set([400, 413, 422]);

async function postJson(address: string, body: object, headers: Record<string, string>): Promise<void> {
  const url = URL.parse(address);
  if (!url) throw new Error('Invalid webhook URL');
  if (url.protocol !== 'https:') throw new Error('Webhook URL must be https');
  const { status, text } = await exchange(url.href, {
    headers,
    body,
    timeoutMs: TIMEOUT_MS,
    timeoutText: 'Webhook timeout',
    longest: LONGEST_ANSWER,
  });
  if (text.length > LONGEST_ANSWER) throw new Error('The webhook answered with far too much.');
  if (status >= 200 && status <= 299) return;
  const Refusal = OF_ROW.has(status) ? RowRefused : Error;
  throw new Refusal(`Webhook returned HTTP ${status}${text && `: ${text.slice(0, 200)}`}`);
}

function clayRow(row: ListRow) {
  const [first = '', ...others] = (row.foundName || row.contactName || '').trim().split(/\s+/);
  return {
    tarvo_id: row.id,
    company: row.company || '',
    domain: row.domain || '',
    website: row.domain ? `https://${row.domain}` : '',
    first_name: first,
    last_name: others.join(' '),
    full_name: row.foundName || row.contactName || '',
    email: row.foundEmail || row.contactEmail || '',
    title: row.title || '',
    linkedin_url: row.linkedinUrl || '',
    icp_score: row.icpScore ?? '',
    signals: row.signals || '',
    source: 'tarvo-ai',
    pushed_at: new Date().toISOString(),
  };
}

const sampleRow = () => ({
  tarvo_id: `test-${Date.now()}`,
  company: 'Tarvo AI (test row)',
  domain: 'example.com',
  website: 'https://example.com',
  first_name: 'Test',
  last_name: 'Row',
  full_name: 'Test Row',
  email: 'test@example.com',
  title: 'Connection Test',
  linkedin_url: '',
  icp_score: 0,
  signals: 'Sent by the Tarvo AI Clay integration test button',
  source: 'tarvo-test',
  pushed_at: new Date().toISOString(),
});

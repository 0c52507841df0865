// Works through the user's lists row by row, during runs of the agent and in parallel to them.

import { type ListRowResult, leaveOutRefusals, type StoredListRow } from '../../../email/email.ts';
import { isDailyLimit } from '../../../generation/generation.ts';
import { MINUTE, messageOf } from '../../../shared/shared.ts';
import { reportBlocked, say } from '../../common/common.ts';
import type { Verdict } from '../../prospecting/prospecting.ts';
import type { CampaignWork } from '../settings.ts';
import { labelOfRow, withShortCells } from './listed.ts';
import { NoNetwork, processListRow, RowPostponed } from './row.ts';

const ROW_TIMEOUT_MS = 3 * MINUTE;
const TOO_LONG = 'Took too long (their site or the AI stalled) — hit Retry';
const LONGEST_REASON = 200;
const NOBODY_KNOWS = 'Your AI model could not say who in this list wants no emails';
const MAX_TRIES = 3;

export interface RowOptions {
  /** Only this row. */
  onlyRowId?: string;
  onRow?(phase: 'row-start' | 'row-done', row: { id: string; label: string; result?: ListRowResult }): void;
}

/** Undefined when no row is waiting. Throws when nothing more can be done today; the row is then put back. */
export async function workOnNextRow(
  work: CampaignWork,
  { onlyRowId, onRow }: RowOptions = {},
): Promise<ListRowResult | undefined> {
  const { emails, campaign, people } = work;
  await readRefusals(work);
  const [claimed] = emails.claimListRows(campaign.id, 1, { only: onlyRowId });
  if (!claimed) return undefined;
  const row = withShortCells(claimed);
  const { id } = row;
  const label = labelOfRow(row);
  onRow?.('row-start', { id, label });
  const { lastFailure } = people;
  let result: ListRowResult;
  try {
    result = await inTime(work, row);
    if (result.status === 'failed' && !(await work.hasNetwork())) throw new NoNetwork();
  } catch (thrown) {
    const error = await orNoNetwork(work, thrown);
    if (error instanceof NoNetwork) {
      if (isProcessing(work, row)) emails.requeueListRow(id, { isUntried: true });
      throw error;
    }
    if (isDailyLimit(error) || mayWait(error, row, onlyRowId !== undefined)) {
      if (isProcessing(work, row)) emails.requeueListRow(id);
      // The row may also have been put back already, together with the one before it.
      if (emails.getListRow(id)?.status === 'pending') throw error;
    }
    const failReason = messageOf(error).slice(0, LONGEST_REASON) || 'Unexpected error';
    result = { status: 'failed', failReason };
  }
  if (people.lastFailure === lastFailure && result.icpScore !== undefined) people.lastFailure = undefined;
  if (isProcessing(work, row)) emails.setListRowResult(id, result);
  else result.status = emails.getListRow(id)?.status ?? 'skipped';
  onRow?.('row-done', { id, label, result });
  return result;
}

/** Whatever fails without a network says nothing about the row. An empty message means that the user stopped. */
async function orNoNetwork({ hasNetwork }: CampaignWork, error: unknown): Promise<unknown> {
  const isClear = error instanceof NoNetwork || isDailyLimit(error) || (error as Error).message === '';
  return isClear || (await hasNetwork()) ? error : new NoNetwork();
}

/** If the import could not ask the model who wants no e-mails, nobody gets a draft before it has answered. */
async function readRefusals(work: CampaignWork): Promise<void> {
  const { emails, campaign } = work;
  const list = emails.getCampaign(campaign.id);
  if (!list?.listMeta?.unreadHeaders) return;
  try {
    const { refusedIn, unclearIn } = await leaveOutRefusals(emails, list, work);
    if (refusedIn.length > 0)
      say(work, `Left out who wants no emails according to the list: ${refusedIn.join(', ')}`);
    if (unclearIn.length > 0)
      say(work, `Some rows wait for you, since nobody knows what these columns say: ${unclearIn.join(', ')}`);
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    throw new RowPostponed(`${NOBODY_KNOWS}: ${messageOf(error)}`);
  }
}

/**
 * Whether the row is put back. This ends at some point, since the model may refuse just this one. If the user
 * asked for the row, it is not put back, so that they see what is wrong.
 */
function mayWait(error: unknown, { attempts }: StoredListRow, isAskedFor: boolean): boolean {
  if (!(error instanceof RowPostponed)) return false;
  return error.message === '' || (!isAskedFor && attempts + 1 < MAX_TRIES);
}

/** False once the user has skipped the row or deleted the list. */
const isProcessing = ({ emails }: CampaignWork, { id }: StoredListRow) =>
  emails.getListRow(id)?.status === 'processing';

/** Gives up on a row that takes too long. It then drafts nothing, even if an answer still arrives. */
async function inTime(work: CampaignWork, row: StoredListRow): Promise<ListRowResult> {
  const { shouldStop } = work.config;
  let isLate = false;
  const config = {
    ...work.config,
    shouldStop: () => isLate || !isProcessing(work, row) || shouldStop?.() === true,
  };
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => {
    isLate = true;
    reject(new Error(TOO_LONG));
  }, ROW_TIMEOUT_MS);
  const processing = processListRow({ ...work, config }, row);
  processing.catch(() => {});
  try {
    return await Promise.race([processing, late]);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * For a run of the agent: returns the id of the new draft, `next` to continue with the next row, or `stop`.
 */
export async function workOnRow(work: CampaignWork): Promise<Verdict<string>> {
  try {
    const result = await workOnNextRow(work);
    return result ? (result.messageId ?? 'next') : 'stop';
  } catch (error) {
    if (!(error instanceof RowPostponed)) throw error;
    if (error.message) reportBlocked(work, `${error.message}. The list goes on from here next time.`, 'warn');
    return 'stop';
  }
}

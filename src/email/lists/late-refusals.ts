// Finds the people who want no e-mails in a list whose import could not ask the model what its columns mean.

import { textIn } from '../../shared/shared.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { askAboutColumns, type Model, unknownColumns } from './column-question.ts';
import { eachRow } from './import-rows.ts';

/**
 * Leaves these people out. Where the model cannot tell what a column says, the user decides about the people for whom
 * it says something. Returns the headers of both kinds of columns. Throws when the model does not answer now either.
 * Does nothing for a list that was read completely.
 */
export async function leaveOutRefusals(
  db: EmailStore,
  { id: campaignId, listMeta }: Pick<StoredCampaign, 'id' | 'listMeta'>,
  model: Model,
): Promise<{ refusedIn: string[]; unclearIn: string[] }> {
  const { unreadHeaders: headers, columnMap } = listMeta ?? {};
  if (!headers || !columnMap) return { refusedIn: [], unclearIn: [] };
  const stored = db.importedRows(campaignId);
  const file = { headers, rows: stored.map(({ raw }) => headers.map((header) => textIn(raw[header]))) };
  const told = await askAboutColumns(file, unknownColumns(file, columnMap), model);
  const refused: Parameters<EmailStore['leaveOut']>[1] = [];
  const refusedIn = new Set<string>();
  const unclearIn = new Set<string>();
  const mapping = { ...columnMap, noEmails: [...told.refusals.keys()], wantsEmails: [] };
  await eachRow({ ...file, told }, mapping, ({ rowIndex }, refusal) => {
    if (!refusal) return;
    const status = refusal.isUnclear ? 'failed' : 'suppressed';
    refused.push({ id: stored[rowIndex].id, status, reason: refusal.reason });
    (refusal.isUnclear ? unclearIn : refusedIn).add(refusal.header);
  });
  db.leaveOut(campaignId, refused);
  return { refusedIn: [...refusedIn], unclearIn: [...unclearIn] };
}

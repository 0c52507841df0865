// Finds the people who want no e-mails in a list whose import could not ask the model what its columns mean.

import { textIn } from '../../shared/shared.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { askAboutColumns, type Model, unknownColumns } from './column-question.ts';
import { eachRow } from './import-rows.ts';

/**
 * Leaves these people out, and returns the headers of the columns that name them. Throws when the model does not
 * answer now either. Does nothing for a list that was read completely.
 */
export async function leaveOutRefusals(
  db: EmailStore,
  { id: campaignId, listMeta }: Pick<StoredCampaign, 'id' | 'listMeta'>,
  model: Model,
): Promise<string[]> {
  const { unreadHeaders: headers, columnMap } = listMeta ?? {};
  if (!headers || !columnMap) return [];
  const stored = db.importedRows(campaignId);
  const file = { headers, rows: stored.map(({ raw }) => headers.map((header) => textIn(raw[header]))) };
  const told = await askAboutColumns(file, unknownColumns(file, columnMap), model);
  const refused: { id: string; reason: string }[] = [];
  const refusedIn = new Set<string>();
  const mapping = { ...columnMap, noEmails: [...told.refusals.keys()] };
  await eachRow({ ...file, told }, mapping, ({ rowIndex }, refusal) => {
    if (!refusal) return;
    refused.push({ id: stored[rowIndex].id, reason: refusal.reason });
    refusedIn.add(refusal.header);
  });
  db.leaveOut(campaignId, refused);
  return [...refusedIn];
}

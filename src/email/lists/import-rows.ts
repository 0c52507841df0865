// Converts the rows of a file for import. No row is left out: one that cannot be used gets a reason, and the
// user can correct it.

import {
  ANONYMOUS_ROW,
  type ColumnMapping,
  csvRowKey,
  EMAIL_SYNTAX,
  type ListType,
} from '../../shared/shared.ts';
import { inChunks } from '../../store/store.ts';
import type { EmailStore, ListRowInput } from '../store/store.ts';
import type { Rows, ToldColumns } from './column-question.ts';
import { mapCsvRow } from './csv-map.ts';
import { isAboutConsent, type Refusal, refusalsIn } from './refusals.ts';

export interface ChosenColumns {
  mapping: ColumnMapping;
  listType: ListType;
}

export interface ListFile extends Rows {
  /** What the model said about columns that are not known by their names. */
  told?: ToldColumns;
}

const keyOf = (row: ListRowInput) => csvRowKey(row, EMAIL_SYNTAX);

/**
 * Reads each row with the chosen columns. `refusal` tells why its person gets no e-mail. It may come from
 * another row: databases contain people twice, and they unsubscribe once.
 */
export async function eachRow(
  { headers, rows, told }: ListFile,
  mapping: ColumnMapping,
  take: (row: ListRowInput, refusal: Refusal | undefined) => void,
) {
  const { noEmails = [...headers.keys()].filter((column) => isAboutConsent(headers[column])) } = mapping;
  const refusalIn = refusalsIn(headers, { ...mapping, noEmails }, told);
  const refusals = new Map<string, Refusal>();
  const mapped: { row: ListRowInput; own: Refusal | undefined }[] = [];
  await inChunks(rows, (cells) => {
    const row = mapCsvRow(cells, headers, mapping, mapped.length);
    const own = refusalIn(cells);
    const known = refusals.get(keyOf(row));
    if (own && keyOf(row) !== ANONYMOUS_ROW && (!known || known.isUnclear)) refusals.set(keyOf(row), own);
    mapped.push({ row, own });
  });
  await inChunks(mapped, ({ row, own }) =>
    take(row, own && !own.isUnclear ? own : (refusals.get(keyOf(row)) ?? own)),
  );
}

const isAddress = (email: string | null | undefined): email is string => EMAIL_SYNTAX.test(email ?? '');

const hasNoCompany = ({ domain, company, contactEmail }: ListRowInput) =>
  !domain && !company && !isAddress(contactEmail);
const hasNobody = ({ contactName, contactEmail }: ListRowInput) => !contactName && !isAddress(contactEmail);

/** Detects rows with the same key as an earlier one. Rows without a key are never repeats. */
function createRepeats() {
  const seen = new Set<string>();
  return (row: ListRowInput) => {
    const key = keyOf(row);
    const isRepeated = key !== ANONYMOUS_ROW && seen.has(key);
    seen.add(key);
    return isRepeated;
  };
}

/** A row can count for several problems; `importable` are the rows without any. */
export async function countProblems(
  file: ListFile,
  { mapping, listType }: ChosenColumns,
  db: Pick<EmailStore, 'isSuppressed' | 'anyAgentEmailed'>,
) {
  const counts = {
    total: file.rows.length,
    importable: 0,
    missingDomain: 0,
    missingName: 0,
    invalidEmail: 0,
    duplicatesInFile: 0,
    refused: 0,
    alreadyEmailed: 0,
    suppressed: 0,
  };
  const refusedIn = new Set<string>();
  const isRepeated = createRepeats();
  await eachRow(file, mapping, (row, refusal) => {
    const { contactEmail: email } = row;
    const isSuppressed = isAddress(email) && db.isSuppressed(email) !== null;
    const problems = {
      missingDomain: listType === 'company' && hasNoCompany(row),
      missingName: listType === 'contact' && hasNobody(row),
      invalidEmail: Boolean(email) && !isAddress(email),
      duplicatesInFile: isRepeated(row),
      refused: refusal !== undefined,
      suppressed: isSuppressed,
      alreadyEmailed: isAddress(email) && !isSuppressed && db.anyAgentEmailed(email) !== null,
    };
    if (refusal) refusedIn.add(refusal.header);
    const found = Object.entries(problems).filter(([, isSo]) => isSo);
    for (const [name] of found) counts[name as keyof typeof problems]++;
    if (found.length === 0) counts.importable++;
  });
  return { ...counts, refusedIn: [...refusedIn] };
}

/**
 * The rows to store. Those that cannot be worked on already have their final status. Columns that the user ignores
 * may hold secrets, and are only stored as long as nobody knows whether they say who wants no e-mails (`unasked`).
 */
export async function rowsToImport(
  file: ListFile & { unasked?: string },
  { mapping, listType }: ChosenColumns,
): Promise<ListRowInput[]> {
  const rows: ListRowInput[] = [];
  const columns = Object.values(mapping).flat();
  const chosen = new Set(file.headers.filter((_, column) => columns.includes(column)));
  const storable = ({ raw }: ListRowInput) =>
    file.unasked
      ? raw
      : Object.fromEntries(Object.entries(raw ?? {}).filter(([header]) => chosen.has(header)));
  const isRepeated = createRepeats();
  const outcomeOf = (row: ListRowInput, refusal?: Refusal): Pick<ListRowInput, 'status' | 'failReason'> => {
    if (refusal) return { status: 'suppressed', failReason: refusal.reason };
    if (listType === 'company' && hasNoCompany(row)) {
      return { status: 'no_domain', failReason: 'No company website or name in this row' };
    }
    if (listType === 'contact' && hasNobody(row)) {
      return { status: 'failed', failReason: 'No contact name in this row' };
    }
    return isRepeated(row)
      ? { status: 'duplicate', failReason: 'Duplicate of another row in this file' }
      : {};
  };
  await eachRow(file, mapping, (mapped, refusal) => {
    const row = isAddress(mapped.contactEmail) ? mapped : { ...mapped, contactEmail: null };
    rows.push({ ...row, raw: storable(row), ...outcomeOf(row, refusal) });
  });
  return rows;
}

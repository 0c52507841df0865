// Decides which rows of an imported list are the same contact.

export interface CsvContact {
  /** The row id that this application wrote, when the file was exported from here. */
  externalRef?: string | null;
  contactEmail?: string | null;
  contactName?: string | null;
  company?: string | null;
  domain?: string | null;
}

/** The key of every row without domain and name. It is the same for all of them, so it identifies nobody. */
export const ANONYMOUS_ROW = 'd:|n:';

export function csvRowKey(row: CsvContact, emailPattern: RegExp): string {
  const { externalRef, contactEmail, domain, contactName, company } = row;
  if (externalRef) return `x:${externalRef}`;
  if (contactEmail && emailPattern.test(contactEmail)) return `e:${contactEmail.toLowerCase()}`;
  return `d:${domain || ''}|n:${(contactName || company || '').toLowerCase()}`;
}

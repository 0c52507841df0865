// Which rows of an imported list are the same contact.

export interface CsvContact {
  /** Our own row id, when the file was exported from here. */
  externalRef?: string | null;
  contactEmail?: string | null;
  contactName?: string | null;
  company?: string | null;
  domain?: string | null;
}

/** The key of every row without domain and name, which therefore tells no contacts apart. */
export const ANONYMOUS_ROW = 'd:|n:';

export function csvRowKey(row: CsvContact, emailPattern: RegExp): string {
  const { externalRef, contactEmail, domain, contactName, company } = row;
  if (externalRef) return `x:${externalRef}`;
  if (contactEmail && emailPattern.test(contactEmail)) return `e:${contactEmail.toLowerCase()}`;
  return `d:${domain || ''}|n:${(contactName || company || '').toLowerCase()}`;
}

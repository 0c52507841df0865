// Finds out whether somebody on a new list is already known from an earlier list, or was found by an agent.

import type { ListRowStatus } from '../../shared/shared.ts';
import type { SqlValue } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { normDomain, normEmail } from './values.ts';

/**
 * A field that is missing or blank drops its check from `findListDuplicate` and never counts as a
 * match.
 */
export interface ListedPerson {
  identityKeys?: string[] | null;
  contactEmail?: string | null;
  linkedinUrl?: string | null;
  domain?: string | null;
  company?: string | null;
  contactName?: string | null;
}

/**
 * The literal `kind` column in each query tells the two shapes apart. List rows keep their column
 * names; a prospect's `id` is renamed.
 */
export type ListDuplicate =
  | {
      kind: 'existing_list';
      id: string;
      campaign_id: string;
      identity_key: string | null;
      status: ListRowStatus;
    }
  | { kind: 'existing_prospect'; prospectId: string };

export function createListDuplicates({ getDb }: Connection) {
  // Searches the lists of all campaigns and agents. Rows that ended as duplicate, failed or
  // skipped do not count, so such a person can be taken up again from a new list. `condition`
  // becomes part of the SQL text, so it must be a fixed string; anything from the person goes into
  // `values`.
  const inList = (condition: string, ...values: SqlValue[]) =>
    getDb().get<ListDuplicate>(
      `SELECT 'existing_list' AS kind, id, campaign_id, identity_key, status FROM list_rows
       WHERE ${condition} AND deleted_at IS NULL AND status NOT IN ('duplicate', 'failed', 'skipped') LIMIT 1`,
      ...values,
    );
  const amongProspects = (condition: string, value: string) =>
    getDb().get<ListDuplicate>(
      `SELECT 'existing_prospect' AS kind, id AS prospectId FROM prospects
       WHERE ${condition} AND deleted_at IS NULL LIMIT 1`,
      value,
    );

  return {
    /** Checks the most reliable matches first. */
    findListDuplicate(person: ListedPerson): ListDuplicate | null {
      const { identityKeys, linkedinUrl, contactName } = person;
      const email = normEmail(person.contactEmail);
      // Without a usable domain the company name takes its place. The last check compares this one
      // value with both columns.
      const organisation = normDomain(person.domain) || normEmail(person.company);
      // A check that lacks its input or finds nothing is falsy, so `||` moves on to the next.
      // Within a check, lists come before prospects. Name and organisation are looked up in lists
      // only.
      return (
        (identityKeys?.length &&
          inList('identity_key IN (SELECT value FROM json_each(?))', JSON.stringify(identityKeys))) ||
        (email && (inList('contact_email = ?', email) ?? amongProspects('email = ?', email))) ||
        (linkedinUrl &&
          (inList('linkedin_url = ? COLLATE NOCASE', linkedinUrl) ??
            amongProspects('source_url = ? COLLATE NOCASE', linkedinUrl))) ||
        (contactName &&
          organisation &&
          inList(
            'contact_name = ?1 COLLATE NOCASE AND (domain = ?2 OR company = ?2 COLLATE NOCASE)',
            contactName,
            organisation,
          )) ||
        null
      );
    },
  };
}

// Finds the address for somebody on the user's list: the one in the list first, then one from their company's
// site, then one guessed from their name. A list of people has personal notes on each of them, so the e-mail
// must reach nobody else.

import { isNamedAfter, type StoredListRow } from '../../../email/email.ts';
import {
  addressOf,
  firstVerified,
  isReadBy,
  type Looking,
  ownAddressFirst,
  type Person,
} from '../address-ladder.ts';
import { type EmailCandidate, personalAddresses, type VerifiedEmail } from '../addresses.ts';
import type { ProspectCandidate, SiteContacts } from '../candidate.ts';

interface Listed {
  row: Pick<StoredListRow, 'contact_email'>;
  /** The list names companies, so any address of the company is fine. */
  isOfCompanies: boolean;
  candidate: ProspectCandidate;
  contacts: SiteContacts;
  person: Person | null;
}

export async function resolveEmailForRow(
  { row, isOfCompanies, candidate, contacts, person }: Listed,
  context: Looking,
): Promise<VerifiedEmail | null> {
  const listed: EmailCandidate[] = row.contact_email
    ? [{ email: row.contact_email, method: 'csv', confidence: 0.9 }]
    : [];
  const isTheirs = (one: EmailCandidate) =>
    person !== null && isNamedAfter(one.email, person.name) && isReadBy(one, person);
  const shown = contacts.emails.filter((one) => one.method !== 'pattern' && (isOfCompanies || isTheirs(one)));
  const direct = await firstVerified(
    [...listed, ...ownAddressFirst(personalAddresses(shown), person)],
    context,
  );
  if (direct) return direct;
  const { domain } = candidate;
  const guessed = person && domain ? await addressOf(person, domain, candidate, contacts, context) : null;
  if (guessed || !isOfCompanies || context.config.allowRoleAddresses !== true) return guessed;
  const shared = contacts.emails.filter(
    ({ email, method }) => method === 'pattern' || FOR_STRANGERS.has(email.split('@')[0]),
  );
  return firstVerified(shared, context);
}

/** Inboxes that expect mail from strangers, unlike "billing" or "abuse". */
const FOR_STRANGERS = new Set('hello hi contact info support office sales team founder founders'.split(' '));

// A password belongs to the mail servers of its provider. Whoever names another server enters it anew.

import type { StoredEmailAccount } from '../store/store.ts';

export const NEW_SERVER = 'Enter the password again: it was entered for another mail server.';

/** Whether it is a host of the same domain as one that the mailbox has already. */
export function isKnownHost(
  host: string | null | undefined,
  stored: Pick<StoredEmailAccount, 'smtp_host' | 'imap_host'>,
): boolean {
  const domain = registrableDomain(host);
  return [stored.smtp_host, stored.imap_host].some((known) => known && registrableDomain(known) === domain);
}

/** What somebody registers: "example.com" of "smtp.example.com", "example.co.uk" of "mail.example.co.uk". */
export function registrableDomain(host: string | null | undefined): string {
  const name = (host ?? '').trim().toLowerCase().replace(/\.$/, '');
  // An address of numbers has no owner but itself.
  if (/^[\d.]+$|:/.test(name)) return name;
  const labels = name.split('.');
  const [second = '', country = ''] = labels.slice(-2);
  const isShared = country.length === 2 && SHARED.has(second);
  return labels.slice(isShared ? -3 : -2).join('.');
}

/** Below which many countries register domains. */
const SHARED: ReadonlySet<string> = new Set(
  'ac asso co com edu firm go gob gouv gov id info ltd me mil ne net nhs nom or org plc sch'.split(' '),
);

// A stored password may only be sent to mail servers of its provider. For any other server, the user has to
// enter it again.

import { createRequire } from 'node:module';
import type { StoredEmailAccount } from '../store/store.ts';

export const NEW_SERVER = 'Enter the password again: it was entered for another mail server.';

/** Whether a host is in the same domain as one of the mailbox's current servers. */
export function isKnownHost(
  host: string | null | undefined,
  stored: Pick<StoredEmailAccount, 'smtp_host' | 'imap_host'>,
): boolean {
  const domain = registrableDomain(host);
  return [stored.smtp_host, stored.imap_host].some((known) => known && registrableDomain(known) === domain);
}

/**
 * The part of a host name that its owner registered: "example.com" of "smtp.example.com", "example.co.uk" of
 * "mail.example.co.uk", and "ada.duckdns.org" of "smtp.ada.duckdns.org", since some companies rent out
 * subdomains.
 */
export function registrableDomain(host: string | null | undefined): string {
  const name = (host ?? '').trim().toLowerCase().replace(/\.$/, '');
  // The library contains a long list of domain endings, so it is only loaded when needed.
  const { getDomain } = load('tldts') as typeof import('tldts');
  return getDomain(name, { allowPrivateDomains: true }) ?? name;
}

const load = createRequire(import.meta.url);

// A password belongs to the mail servers of its provider. For any other server, the user enters it anew.

import { createRequire } from 'node:module';
import type { StoredEmailAccount } from '../store/store.ts';

export const NEW_SERVER = 'Enter the password again: it was entered for another mail server.';

/** Whether a host is in the same domain as a server that the mailbox has already. */
export function isKnownHost(
  host: string | null | undefined,
  stored: Pick<StoredEmailAccount, 'smtp_host' | 'imap_host'>,
): boolean {
  const domain = registrableDomain(host);
  return [stored.smtp_host, stored.imap_host].some((known) => known && registrableDomain(known) === domain);
}

/**
 * The domain that somebody registers: "example.com" of "smtp.example.com", "example.co.uk" of
 * "mail.example.co.uk", and "ada.duckdns.org" of "smtp.ada.duckdns.org", where firms rent out names below
 * their own.
 */
export function registrableDomain(host: string | null | undefined): string {
  const name = (host ?? '').trim().toLowerCase().replace(/\.$/, '');
  // The library's long list of endings is loaded with the first question, not with the application.
  const { getDomain } = load('tldts') as typeof import('tldts');
  return getDomain(name, { allowPrivateDomains: true }) ?? name;
}

const load = createRequire(import.meta.url);

// The mail servers of well-known providers, as they publish them.

import { tlsOfPort } from '../../../shared/shared.ts';

/**
 * Ports are text, as in the form that extends this type.
 */
export interface Servers {
  smtpHost: string;
  smtpPort: string;
  smtpSecure: boolean;
  imapHost: string;
  imapPort: string;
  imapSecure: boolean;
}

/**
 * Both ports expect TLS from the first byte, hence `true` for each.
 */
const overTls = (smtpHost: string, imapHost: string): Servers => ({
  smtpHost,
  smtpPort: '465',
  smtpSecure: true,
  imapHost,
  imapPort: '993',
  imapSecure: true,
});

const GOOGLE = overTls('smtp.gmail.com', 'imap.gmail.com');

/**
 * `satisfies` checks the entries but keeps their exact keys, from which `Provider` is made.
 * Outlook overrides the SMTP part after the spread: port 587 starts in plain text and upgrades
 * with STARTTLS.
 */
export const PROVIDER_PRESETS = {
  custom: { label: 'Custom', servers: undefined },
  gmail: { label: 'Gmail (app password)', servers: GOOGLE },
  gworkspace: { label: 'Google Workspace', servers: GOOGLE },
  zoho: { label: 'Zoho', servers: overTls('smtp.zoho.com', 'imap.zoho.com') },
  outlook: {
    label: 'Outlook / Microsoft 365 (SMTP AUTH)',
    servers: {
      ...overTls('smtp-mail.outlook.com', 'outlook.office365.com'),
      smtpPort: '587',
      smtpSecure: false,
    },
  },
} satisfies Record<string, { label: string; servers: Servers | undefined }>;

export type Provider = keyof typeof PROVIDER_PRESETS;

/** The TLS setting after the port was changed, since most ports only allow one. */
export function secureAfter(port: string, before: boolean): boolean {
  // `??` lets an answer of false win; only without an answer does the former setting stay.
  return tlsOfPort(Number(port)) ?? before;
}

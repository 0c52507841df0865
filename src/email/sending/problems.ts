// Translates errors of mail servers and connections into messages that help the user.

/** Codes for usage events, which must not contain texts. */
type TroubleCode = 'authentication' | 'tls' | 'timeout' | 'network' | 'unknown';

/**
 * The first pattern that matches decides, so the order matters: a message with both "ssl routines"
 * and "certificate" is reported as a port mismatch, not as a certificate problem. The patterns
 * have no `g` flag, because `test` would then remember its position between calls and miss
 * matches.
 */
const TROUBLES: [RegExp, TroubleCode, string][] = [
  [/missing credentials/i, 'authentication', 'Enter the username and the password of this mailbox.'],
  [
    /535|invalid credentials|authentication failed|username and password not accepted/i,
    'authentication',
    'Login failed. For Gmail, enable 2-step verification and use an App Password (not your normal password).',
  ],
  [
    /wrong version number|ssl routines|wrong.*record/is,
    'tls',
    'TLS/port mismatch — port 465 needs TLS on, ports 587/25 need TLS off (STARTTLS). Check the port and TLS toggle.',
  ],
  [/port should be/i, 'unknown', 'There is no such port. Most servers use 465 or 587.'],
  [/self.signed|certificate/i, 'tls', 'TLS certificate problem — check host/port and the TLS toggle.'],
  [
    /ETIMEDOUT|timeout|greeting never received/i,
    'timeout',
    "Timed out connecting to the SMTP server — check the host and port (e.g. 465 or 587), and that a firewall isn't blocking it.",
  ],
  [
    /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH/i,
    'network',
    'Could not reach the SMTP server — check the host and port.',
  ],
  [
    /ECONNRESET|EPIPE|^Connection closed|socket disconnected/i,
    'network',
    'The connection to the SMTP server broke off.',
  ],
];

export function smtpTrouble(error: unknown): { error: string; errorCode: TroubleCode } {
  // Anything can be thrown, even null, which could not be destructured. A thrown string has
  // neither property, so its own text is used below.
  const { message, code } = (error ?? {}) as { message?: unknown; code?: unknown };
  // Some errors have only a code, such as those with one error for each IP address.
  const said = String(message || code || (typeof error === 'object' ? '' : (error ?? '')));
  // Without a match, the user sees the original text, with the code "unknown". The first element
  // only fills the place of the pattern.
  const [, errorCode, text] = TROUBLES.find(([pattern]) => pattern.test(said)) ?? [said, 'unknown', said];
  return { error: text, errorCode };
}

/**
 * Reduces the host to a coarse category: "smtp.office365.com" becomes "microsoft", and a missing
 * or unfamiliar host becomes "custom".
 */
export function smtpProviderCategory(host: string | null | undefined): string {
  const name = (host ?? '').toLowerCase();
  if (name.includes('gmail')) return 'google';
  if (name.includes('outlook') || name.includes('office365')) return 'microsoft';
  return name.includes('zoho') ? 'zoho' : 'custom';
}

// Translates errors of mail servers and connections into messages that help the user.

const SENTENCES: [RegExp, string][] = [
  [/missing credentials/i, 'Enter the username and the password of this mailbox.'],
  [
    /535|invalid credentials|authentication failed|username and password not accepted/i,
    'Login failed. For Gmail, enable 2-step verification and use an App Password (not your normal password).',
  ],
  [
    /wrong version number|ssl routines|wrong.*record/is,
    'TLS/port mismatch — port 465 needs TLS on, ports 587/25 need TLS off (STARTTLS). Check the port and TLS toggle.',
  ],
  [/port should be/i, 'There is no such port. Most servers use 465 or 587.'],
  [/self.signed|certificate/i, 'TLS certificate problem — check host/port and the TLS toggle.'],
  [
    /ETIMEDOUT|timeout|greeting never received/i,
    "Timed out connecting to the SMTP server — check the host and port (e.g. 465 or 587), and that a firewall isn't blocking it.",
  ],
  [
    /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH/i,
    'Could not reach the SMTP server — check the host and port.',
  ],
  [/ECONNRESET|EPIPE|^Connection closed/i, 'The connection to the SMTP server broke off.'],
];

export function friendlySmtpError(error: unknown): string {
  const { message, code } = (error ?? {}) as { message?: unknown; code?: unknown };
  // Some errors have only a code, such as those with one error for each IP address.
  const text = String(message || code || (typeof error === 'object' ? '' : (error ?? '')));
  return SENTENCES.find(([pattern]) => pattern.test(text))?.[1] ?? text;
}

const CODES: [RegExp, string][] = [
  [/auth|credential|535|login/, 'authentication'],
  [/tls|ssl|certificate/, 'tls'],
  [/timeout|timed out/, 'timeout'],
  [/reach|dns|enotfound|refused|broke off/, 'network'],
  [/cap|limit/, 'daily_cap'],
  [/suppress|unsubscribe/, 'suppressed'],
  [/already/, 'duplicate'],
];

/** A code for usage events, which must not contain texts. */
export function emailFailureCode(text: string | null | undefined): string {
  const lower = (text ?? '').toLowerCase();
  return CODES.find(([pattern]) => pattern.test(lower))?.[1] ?? 'unknown';
}

export function smtpProviderCategory(host: string | null | undefined): string {
  const name = (host ?? '').toLowerCase();
  if (name.includes('gmail')) return 'google';
  if (name.includes('outlook') || name.includes('office365')) return 'microsoft';
  return name.includes('zoho') ? 'zoho' : 'custom';
}

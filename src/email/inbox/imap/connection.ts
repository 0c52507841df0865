// Connects to a mail server. The login is always encrypted, and a server can neither fill the memory nor
// block a sync for ever. The e-mail libraries are only loaded when needed, since that takes as long as the
// rest of the application's start.

import { createRequire } from 'node:module';
import type { ImapFlow } from 'imapflow';
import type { StoredEmailAccount } from '../../store/store.ts';

/** The fields of a stored mailbox that are needed to read it. */
export type ImapAccount = Pick<
  StoredEmailAccount,
  | 'from_email'
  | 'imap_host'
  | 'imap_port'
  | 'imap_secure'
  | 'username'
  | 'secret_enc'
  | 'inbox_username'
  | 'inbox_secret_enc'
  | 'inbox_folders_json'
>;

const load = createRequire(import.meta.url);

export const NO_IMAP_HOST = 'Add an IMAP host to connect the inbox.';

export type DecryptSecret = (record: { secret_enc: string | null }) => string;

export function clientFor(account: ImapAccount, decryptSecret: DecryptSecret): ImapFlow {
  if (!account.imap_host) throw new Error(NO_IMAP_HOST);
  // There must be no `await` before this: if the user disconnects the inbox right now, there must be a
  // connection to close.
  const { ImapFlow } = load('imapflow') as typeof import('imapflow');
  const secure = Boolean(account.imap_secure);
  return new ImapFlow({
    host: account.imap_host,
    port: Number(account.imap_port) || 993,
    secure,
    ...(secure ? {} : { doSTARTTLS: true }),
    auth: {
      user: account.inbox_username || account.username || '',
      pass: decryptSecret({ secret_enc: account.inbox_secret_enc || account.secret_enc }),
    },
    connectionTimeout: 20_000,
    greetingTimeout: 20_000,
    socketTimeout: 30_000,
    maxLiteralSize: 2 * 1024 * 1024,
    maxResponseSize: 4 * 1024 * 1024,
    tls: { minVersion: 'TLSv1.2', rejectUnauthorized: true },
    disableAutoIdle: true,
    logger: false,
  });
}

// The connection to the user's database: always encrypted, and only to the server in the connection string.

import { readFileSync } from 'node:fs';
import pg from 'pg';
import { messageOf } from '../../../shared/shared.ts';
import { readAddress } from './address.ts';

export interface Timeouts {
  connectMs: number;
  /** The time limit for one statement, enforced by the server. */
  statementMs: number;
  /** After this long without an answer, the connection counts as lost. */
  silenceMs: number;
}

const TIMEOUTS: Timeouts = { connectMs: 15_000, statementMs: 30_000, silenceMs: 120_000 };

export async function connect(connString: string, timeouts?: Partial<Timeouts>): Promise<pg.Client> {
  const { connectMs, statementMs, silenceMs } = { ...TIMEOUTS, ...timeouts };
  const { certificateFile, password, ...address } = readAddress(connString);
  const ca = certificateFile ? certificateIn(certificateFile) : undefined;
  const client = new pg.Client({
    ...address,
    // A function, because with an empty string the driver would search this computer for another password.
    password: () => password,
    ssl: { ca, rejectUnauthorized: true },
    connectionTimeoutMillis: connectMs,
    query_timeout: silenceMs,
    keepAlive: true,
    // Sends the next statement without waiting for the answer to the one before.
    pipeline: true,
    application_name: 'Tarvo AI',
  });
  // The current query fails with the same error, which is handled there.
  client.on('error', () => {});
  await client.connect();
  await client.query(`SET statement_timeout = ${statementMs}`);
  return client;
}

function certificateIn(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    throw new Error(`The certificate that the connection string names cannot be read: ${file}`);
  }
}

const UNKNOWN_AUTHORITY = new Set([
  'SELF_SIGNED_CERT_IN_CHAIN',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
]);

/** Postgres's error code for a missing permission. */
const NOT_ALLOWED = '42501';

/** Messages for the errors of the driver and the network. */
const IN_WORDS: [RegExp, string][] = [
  [/^timeout expired$/, 'The database did not answer in time.'],
  [/^Query read timeout$/, 'The database has stopped answering.'],
  [/ECONNRESET|EPIPE|^Connection terminated/, 'The connection to the database broke off.'],
  [/ENOTFOUND|EAI_AGAIN/, 'The server of the database cannot be found.'],
  [/ECONNREFUSED/, 'No database answers at this address.'],
];

/** The reason for a failure, as a message for the user. */
export function reasonOf(error: unknown): string {
  // There is one error for each IP address of the server.
  if (error instanceof AggregateError && error.errors.length > 0) return reasonOf(error.errors[0]);
  const message = messageOf(error);
  const { code = '' } = (error ?? {}) as NodeJS.ErrnoException;
  if (code === NOT_ALLOWED) {
    return `The database refuses this user: ${message}. It needs the right to create tables there, or to read and write those that are there for it.`;
  }
  if (UNKNOWN_AUTHORITY.has(code)) {
    // The text after the semicolon is advice for programmers.
    const [what] = message.split(';');
    return `The server's certificate comes from an authority that this computer does not know (${what}). Download the certificate from your database's settings, and add ?sslrootcert= with the path of that file to the connection string.`;
  }
  const [, words] = IN_WORDS.find(([what]) => what.test(message)) ?? [];
  return words ?? (message || 'The database cannot be reached.');
}

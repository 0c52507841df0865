// Asks the user in their own browser for access to their mailbox. Google then redirects the browser to a
// small server that is started for this one request and accepts only its answer.

import { createHash, randomBytes } from 'node:crypto';
import { serveLoopback } from '../../platform/platform.ts';

export interface Question {
  /** The address of Google's consent page. */
  address: string;
  clientId: string;
  scopes: string[];
  /** Opens the user's browser; false when none can be opened. */
  openAddress(address: string): Promise<boolean>;
  longestWaitMs?: number;
}

/** The code that Google exchanges for tokens. */
export type Grant = Record<'code' | 'code_verifier' | 'redirect_uri', string>;

const LONGEST_WAIT_MS = 180_000;
const PATH = '/gmail-callback';

export async function askForConsent(question: Question): Promise<Grant> {
  const { address, clientId, scopes, openAddress, longestWaitMs = LONGEST_WAIT_MS } = question;
  const state = randomBytes(32).toString('hex');
  const verifier = randomBytes(48).toString('base64url');
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  let isAnswered = false;

  const server = await serveLoopback(({ method, path, query }) => {
    const headers = { 'content-type': 'text/plain; charset=utf-8' };
    if (isAnswered || method !== 'GET' || path !== PATH || query.get('state') !== state) {
      return { status: 400, headers, body: 'Invalid connection request.' };
    }
    isAnswered = true;
    const received = query.get('code');
    if (query.has('error')) reject(new Error('Google connection was cancelled or denied.'));
    else if (received) resolve(received);
    else reject(new Error('Google did not return an authorization code.'));
    return { headers, body: 'Return to Tarvo AI to finish connecting your inbox.' };
  });
  const timer = setTimeout(() => reject(new Error('Google connection expired. Try again.')), longestWaitMs);
  const redirectUri = `${server.url}${PATH}`;
  const page = new URL(address);
  page.search = String(
    new URLSearchParams({
      client_id: clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope: scopes.join(' '),
      state,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      access_type: 'offline',
      prompt: 'consent select_account',
    }),
  );
  // Not awaited: some browsers open at once but report it much later.
  openAddress(page.href).then(
    (isOpen) => isOpen || reject(new Error('No browser could be opened to connect Google.')),
    reject,
  );
  try {
    return { code: await code, code_verifier: verifier, redirect_uri: redirectUri };
  } finally {
    clearTimeout(timer);
    void server.close();
  }
}

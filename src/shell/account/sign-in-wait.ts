// Waits for the user's browser to return from the sign-in page. Each attempt has its own server, at an
// address that nobody else knows.

import { randomUUID } from 'node:crypto';
import { browserPage } from '../../account-service/account-service.ts';
import { type LoopbackAnswer, type LoopbackServer, serveLoopback } from '../../platform/platform.ts';

const CLOSE_MS = 2_000;

export interface SignInWait {
  /** Where the backend sends the browser, with `token` or `error` added. */
  address: string;
  end(): void;
}

/**
 * `finish` is called once with the parameters that the backend added. It resolves to whether the user is
 * signed in now.
 */
export async function waitForSignIn(
  finish: (answer: URLSearchParams) => Promise<boolean>,
): Promise<SignInWait> {
  const state = randomUUID();
  let outcome: Promise<boolean> | undefined;

  const server: LoopbackServer = await serveLoopback(async ({ method, path, query }) => {
    if (method !== 'GET') return { status: 405 };
    if (path === '/callback') {
      // Any web page could send the browser here with a token of its choice, so `state` must match.
      if (query.get('state') !== state) return { status: 403 };
      outcome ??= finish(query);
      await outcome;
      // Redirects the browser, so that the address with the token does not stay in its history.
      return { status: 303, headers: { location: '/done' } };
    }
    if (path !== '/done' || !outcome) return { status: 404 };
    const signedIn = await outcome;
    // Keeps the server open for a moment: after a double click on the previous page, the browser comes here
    // twice.
    setTimeout(server.close, CLOSE_MS).unref();
    return outcomePage(signedIn);
  });
  return { address: `${server.url}/callback?state=${state}`, end: () => void server.close() };
}

function outcomePage(signedIn: boolean): LoopbackAnswer {
  return signedIn
    ? browserPage({
        title: 'Signed in to Tarvo AI',
        content: `
      <svg class="icon outcome good" viewBox="0 0 16 16" aria-hidden="true"><path d="m3.5 8.5 3 3 6-7"/></svg>
      <h1>You are signed in</h1>
      <p class="dim">Tarvo AI is ready. You can close this tab.</p>`,
      })
    : browserPage({
        title: 'Not signed in to Tarvo AI',
        content: `
      <svg class="icon outcome bad" viewBox="0 0 16 16" aria-hidden="true"><path d="m4.5 4.5 7 7m0-7-7 7"/></svg>
      <h1>The sign-in did not work</h1>
      <p class="dim">Go back to Tarvo AI and try again.</p>`,
      });
}

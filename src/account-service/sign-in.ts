// Signing in: the application opens the sign-in page in the user's browser and passes a local address. After
// the sign-in, the browser opens that address with the new token.

import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { hostname, userInfo } from 'node:os';
import { isLoopback, type LoopbackAnswer } from '../platform/platform.ts';
import { asText, browserPage } from './browser-page.ts';
import type { Tokens } from './tokens.ts';

export interface Person {
  name: string;
}

const MAX_OPEN_PAGES = 20;
/**
 * After a double click the browser follows the second answer, so the second click gets the same address as
 * the first.
 */
const DOUBLE_CLICK_MS = 2_000;

interface OpenPage {
  /** The address with the token, set once the button was pressed. */
  address: URL;
  pressedAt?: number;
}

export function createSignIn(tokens: Pick<Tokens, 'issue'>) {
  /**
   * Each shown page has a ticket for one sign-in. Other sites' pages do not know it, so they cannot press the
   * button.
   */
  const pages = new Map<string, OpenPage>();

  return {
    page(callback: string): LoopbackAnswer {
      const address = URL.parse(callback);
      // Any address outside this computer would hand the token to a stranger.
      if (address?.protocol !== 'http:' || !isLoopback(address.hostname)) return startAgain(400);
      const ticket = randomUUID();
      pages.set(ticket, { address });
      for (const oldest of pages.keys()) {
        if (pages.size <= MAX_OPEN_PAGES) break;
        pages.delete(oldest);
      }
      return signInPage(ticket);
    },

    confirm(ticket: string): LoopbackAnswer {
      const page = pages.get(ticket);
      const now = performance.now();
      if (!page || now - (page.pressedAt ?? now) > DOUBLE_CLICK_MS) return startAgain(403);
      if (page.pressedAt === undefined) {
        page.pressedAt = now;
        page.address.searchParams.set('token', tokens.issue({ name: nameOfUser() }));
      }
      return { status: 303, headers: { location: page.address.href } };
    },
  };
}

function signInPage(ticket: string): LoopbackAnswer {
  const name = asText(nameOfUser());
  return browserPage({
    title: 'Sign in to Tarvo AI',
    content: `
      <h1>Sign in to Tarvo AI</h1>
      <p class="dim">Your agents are one click away.</p>
      <form method="post" action="/auth/google">
        <input type="hidden" name="ticket" value="${ticket}">
        <p class="well person">
          <svg class="icon" viewBox="0 0 16 16" aria-hidden="true"><circle cx="8" cy="5.5" r="2.75"/><path d="M2.75 13.75c.6-2.5 2.6-4 5.25-4s4.65 1.5 5.25 4"/></svg>
          <span class="cut"><b>${name}</b><br><span class="dim">on ${asText(hostname())}</span></span>
        </p>
        <button class="button primary">Continue as ${name}</button>
      </form>
      <p class="note">This account lives on this computer, so there is no password to type.</p>`,
  });
}

function startAgain(status: number): LoopbackAnswer {
  return browserPage({
    status,
    title: 'Sign in again',
    content: `
      <h1>This page is no longer good for a sign-in</h1>
      <p class="dim">Go back to Tarvo AI and choose “Sign in with Google” again.</p>`,
  });
}

/** The full name if the system knows one, and otherwise the login name. */
function nameOfUser(): string {
  const username = loginName();
  try {
    const entry = readFileSync('/etc/passwd', 'utf8')
      .split('\n')
      .find((line) => line.startsWith(`${username}:`));
    return entry?.split(':')[4].split(',')[0].trim() || username;
  } catch {
    return username;
  }
}

function loginName(): string {
  try {
    return userInfo().username;
  } catch {
    return process.env.USER || 'User'; // in a container the user may be a mere number
  }
}

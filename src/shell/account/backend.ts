// Plain calls to the maker's backend.

import { startAccountService } from '../../account-service/account-service.ts';
import { bearer, exchange } from '../../generation/generation.ts';
import { normalizeBaseUrl } from '../../shared/shared.ts';
import type { AccountUser, Session } from '../../store/store.ts';
import { userOf } from './token.ts';

export interface Backend {
  get: Session['apiGet'];
  /**
   * Without a token, the body must identify the user. Rejects with "session_expired" when the session is
   * refused.
   */
  post<T = Record<string, unknown>>(path: string, body: unknown, token?: string): Promise<T>;
  /**
   * The user of the session; null when the backend refuses it. Rejects when the backend gives no clear
   * answer.
   */
  validate(token: string): Promise<AccountUser | null>;
}

/**
 * The backend's address: `API_BASE_URL`, or else that of a local backend that was started for this data
 * folder.
 */
export async function findBackend(env: NodeJS.ProcessEnv, dataDir: string): Promise<string> {
  const named = normalizeBaseUrl(env.API_BASE_URL);
  if (named && !URL.canParse(named))
    throw new Error(`API_BASE_URL names "${named}", but that is no address.`);
  return named || (await startAccountService(dataDir, env)).url;
}

export function createBackend(baseUrl: string, timeoutMs: number): Backend {
  const call = (path: string, token?: string, body?: unknown) =>
    exchange(`${baseUrl}${path}`, { headers: bearer(token), body, timeoutMs, timeoutText: 'Timeout' });

  return {
    get: async (path, token) => parsed((await call(path, token)).text),
    async post(path, body, token) {
      const { status, text } = await call(path, token, body);
      if (status === 401) throw new Error('session_expired');
      return parsed(text);
    },
    async validate(token) {
      const { status, text } = await call('/auth/validate', undefined, { token });
      if (status === 401) return null;
      // A proxy in between may refuse the request, and answer with its own page.
      const { ok, user } = parsed(text) ?? {};
      if (ok === true) return user ?? userOf(token) ?? {};
      // A server error says nothing about the session.
      if (status === 404 || status === 429 || status >= 500) {
        throw new Error(`The account service answered with status ${status}.`);
      }
      return null;
    },
  };
}

// biome-ignore lint/suspicious/noExplicitAny: each caller knows what it asked for
function parsed(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error('Invalid JSON');
  }
}

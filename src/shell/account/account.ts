// The user's account with the maker's backend: sign-in through the system browser, the session, and what is
// sent to the maker (accepted terms, feedback, usage).

import { join } from 'node:path';
import type { SecretBox } from '../../platform/platform.ts';
import { type Handlers, messageOf } from '../../shared/shared.ts';
import type { AccountUser, Host, Session } from '../../store/store.ts';
import { createBackend } from './backend.ts';
import { createSessionFile } from './session-file.ts';
import { type SignInWait, waitForSignIn } from './sign-in-wait.ts';
import { userOf } from './token.ts';
import { createUsage } from './usage.ts';

export { findBackend } from './backend.ts';

export interface AccountOptions {
  /** Address of the maker's backend. */
  apiBaseUrl: string;
  secrets: SecretBox;
  /** Opens an address in the user's own browser. Returns false when there is none. */
  openAddress(url: string): Promise<boolean>;
  /** The user has just signed in. Continue as after a start with a valid session. */
  onSignedIn(): Promise<void>;
  /** Shows the sign-in page. */
  onSignedOut(): Promise<void>;
  /** How long the backend may take to answer. */
  timeoutMs?: number;
}

export interface Account {
  session: Session;
  /**
   * At the start, checks whether the stored session is still valid. If the backend cannot be reached, its
   * expiry date decides.
   */
  checkSession(): Promise<boolean>;
  /**
   * True while the window shows the sign-in page. Agents must not work then, since the user could neither
   * watch nor stop them.
   */
  isSignedOut(): boolean;
  /** Call this when the backend no longer accepts the session. */
  sessionExpired(): void;
  trackEvent: Host['trackEvent'];
  handlers: Handlers;
}

export function createAccount(
  host: Pick<Host, 'store' | 'emit' | 'sendLog'>,
  options: AccountOptions,
): Account {
  const { secrets, apiBaseUrl, timeoutMs = 10_000 } = options;
  const { dataDir } = host.store;
  const backend = createBackend(apiBaseUrl, timeoutMs);
  const stored = createSessionFile(join(dataDir, 'session.enc'), secrets);
  const usage = createUsage(join(dataDir, 'analytics-queue.json'), { token: stored.token, backend });
  let user: AccountUser | null = null;
  let isSignedOut = true;
  let waiting: Promise<SignInWait> | undefined;

  const report = (msg: string) => host.sendLog({ level: 'warn', msg });

  const clearSession = () => {
    stored.clear();
    usage.forget();
  };

  /** Opens a page without waiting for it. A failure must not end the program. */
  const later = (step: () => Promise<void>) => {
    step().catch((error) => report(`The page could not be opened: ${messageOf(error)}`));
  };

  /** Resolves to true when the user is signed in now. */
  const finishSignIn = async (answer: URLSearchParams) => {
    const token = answer.get('token');
    try {
      if (!token) throw new Error(answer.get('error') || 'oauth_failed');
      const accepted = await backend.validate(token);
      if (!accepted) throw new Error('invalid_token');
      usage.forget();
      try {
        stored.keep(token);
      } catch (error) {
        report(`You will be asked to sign in again at the next start: ${messageOf(error)}`);
      }
      user = accepted;
      isSignedOut = false;
    } catch (error) {
      host.emit('auth-error', messageOf(error));
      return false;
    }
    later(options.onSignedIn);
    return true;
  };

  /** Asks the backend for the signed-in user. `failed` is the error message when the failure has none. */
  const ask = async <T>(signedOut: string, failed: string, call: (token: string) => Promise<T>) => {
    const token = stored.token();
    if (!token) return { ok: false as const, error: signedOut };
    try {
      return await call(token);
    } catch (error) {
      return { ok: false as const, error: messageOf(error) || failed };
    }
  };

  return {
    session: {
      apiBaseUrl,
      getStoredToken: stored.token,
      clearSession,
      currentUser: () => user,
      apiGet: backend.get,
      apiPost: backend.post,
      withTarvoAi(config, purpose) {
        if (config.provider !== 'tarvo-ai') return config;
        const tarvoAiToken = stored.token() ?? '';
        return Object.assign(config, { tarvoAiToken, apiBaseUrl, ...(purpose && { purpose }) });
      },
    },

    async checkSession() {
      const token = stored.token();
      if (!token) return false;
      try {
        user = await backend.validate(token);
        if (!user) clearSession();
      } catch {
        user = userOf(token);
      }
      isSignedOut = user === null;
      return !isSignedOut;
    },
    isSignedOut: () => isSignedOut,

    sessionExpired() {
      clearSession();
      user = null;
      host.emit('session-expired', undefined);
    },

    trackEvent: usage.track,

    handlers: {
      async 'google-sign-in'() {
        try {
          waiting?.then((earlier) => earlier.end()).catch(() => {});
          waiting = waitForSignIn(finishSignIn);
          const { address, end } = await waiting;
          const page = `${apiBaseUrl}/auth/google?callback=${encodeURIComponent(address)}`;
          if (await options.openAddress(page)) return { ok: true };
          end();
          return { ok: false, error: 'Your browser could not be opened.', reason: 'no_browser' };
        } catch (error) {
          return { ok: false, error: messageOf(error) };
        }
      },

      logout() {
        const token = stored.token();
        if (token) {
          backend.post('/auth/logout', { token }).catch(() => {});
          clearSession();
        }
        user = null;
        isSignedOut = true;
        later(options.onSignedOut);
        return { ok: true };
      },

      'get-terms-acceptance': () =>
        ask('not_signed_in', 'terms_status_failed', (token) => backend.get('/terms/status', token)),
      'accept-terms': ({ termsVersion, agentId, platform }) =>
        ask('not_signed_in', 'terms_acceptance_failed', (token) => {
          const acceptance = { agentId: agentId ?? '', platform: platform ?? '' };
          return backend.post(
            '/terms/accept',
            termsVersion ? { termsVersion, ...acceptance } : acceptance,
            token,
          );
        }),
      'submit-feedback': ({ rating, message }) =>
        ask('not_logged_in', 'feedback_failed', (token) =>
          backend.post('/feedback', { rating, message }, token),
        ),

      'track-event'({ event, properties }) {
        usage.track(event, properties);
        return { ok: true };
      },
    },
  };
}

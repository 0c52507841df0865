// Google mailboxes without a password: the user allows reading and sending once, in their own browser.

import type { InboxSyncContext } from '../inbox/reader.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import type { EmailStore, StoredEmailAccount } from '../store/store.ts';
import { configuration, UNAVAILABLE } from './configuration.ts';
import { askForConsent, type Question } from './consent.ts';
import { mayHaveArrived, request } from './http.ts';
import { type GmailMessage, normalize } from './message.ts';
import { type GmailState, syncMailbox } from './sync.ts';
import { createTokens, expiryOf, type GmailTokenSet } from './tokens.ts';

export type { GmailTokenSet } from './tokens.ts';

/**
 * Connects a mailbox by browser consent, then reads and sends mail with its tokens. While
 * connecting there is no account yet, so connect uses the access token it has just received.
 * Profile, sync, messageIdOf and send work on an account and go through api, which gets a token by
 * account id and tries once more after a 401. Sending adds checks before each request and marks
 * errors after which the e-mail may have gone out.
 */
export const SCOPES = [
  'https://www.googleapis.com/auth/gmail.readonly',
  'https://www.googleapis.com/auth/gmail.send',
];

/** Google's addresses for consent, tokens and mail. */
export const GOOGLE = {
  consent: 'https://accounts.google.com/o/oauth2/v2/auth',
  token: 'https://oauth2.googleapis.com/token',
  api: 'https://gmail.googleapis.com/gmail/v1/users/me/',
};

export interface GmailServices extends Pick<Question, 'openAddress'> {
  store: EmailStore;
  secrets: MailSecrets;
  env: NodeJS.ProcessEnv;
  google?: typeof GOOGLE;
}

export interface ApiRequest {
  method?: string;
  body?: unknown;
  /** Runs right before the request is sent. An error thrown here stops it. */
  beforeRequest?(): void;
}

interface GmailLetter {
  gmailThreadId?: string | null;
}

export interface GmailDelivery {
  id: string;
  threadId?: string | null;
}

type Account = Pick<StoredEmailAccount, 'id'>;

export type Gmail = ReturnType<typeof createGmail>;

export function createGmail({ store, secrets, env, openAddress, google = GOOGLE }: GmailServices) {
  // Read anew at each use, so a later change in `env` counts without calling createGmail again.
  const current = () => configuration(env);
  const tokens = createTokens({ store, secrets, configuration: current, tokenAddress: google.token });

  async function api<Answer>(account: Account, path: string, options: ApiRequest = {}): Promise<Answer> {
    const { method = 'GET', body, beforeRequest } = options;
    const ask = async (force: boolean): Promise<Answer> => {
      const token = await tokens.accessToken(account.id, force);
      // Runs after the wait for the token, since things may change meanwhile, and again before a
      // second try. Errors from here or from the token step lie outside the `try` and get no
      // `uncertain` mark: nothing was sent.
      beforeRequest?.();
      const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` };
      try {
        return await request<Answer>(`${google.api}${path}`, { method, headers, body: json(body) });
      } catch (error) {
        // Only a POST can be uncertain, because repeating a GET changes nothing in the mailbox.
        throw Object.assign(error as Error, { uncertain: method === 'POST' && mayHaveArrived(error) });
      }
    };
    try {
      return await ask(false);
    } catch (error) {
      // A 401 means that the token was refused and the request not carried out, so even a send can
      // be repeated. Other errors go straight to the caller, as does a second 401.
      if ((error as { status?: number }).status !== 401) throw error;
      return ask(true);
    }
  }

  return {
    api,

    availability(): { enabled: boolean; reason: string | null } {
      const { enabled } = current();
      return { enabled, reason: enabled ? null : UNAVAILABLE };
    },

    /** Asks the user for access. Returns the chosen mailbox and its tokens. */
    async connect(): Promise<{ email: string; tokens: GmailTokenSet }> {
      const { enabled, clientId } = current();
      if (!enabled) throw new Error(UNAVAILABLE);
      const question = { address: google.consent, clientId, scopes: SCOPES, openAddress };
      const grant = await askForConsent(question);
      const answer = await tokens.exchange({ ...grant, grant_type: 'authorization_code' });
      // Scopes arrive as one text separated by spaces, and the user may have allowed only some. If
      // just reading was granted, the check below throws, as it does without a refresh token,
      // which is needed once the access token expires.
      const granted = (answer.scope ?? '').split(' ');
      const { access_token, refresh_token } = answer;
      if (!access_token || !refresh_token || !SCOPES.every((scope) => granted.includes(scope))) {
        throw new Error(
          'Google must grant both inbox reading and sending permissions. Reconnect and allow both.',
        );
      }
      const profile = await request<{ emailAddress: string }>(`${google.api}profile`, {
        headers: { authorization: `Bearer ${access_token}` },
      });
      return {
        email: profile.emailAddress.toLowerCase(),
        tokens: { ...answer, access_token, refresh_token, expires_at: expiryOf(answer) },
      };
    },

    profile: (account: Account) => api<{ emailAddress: string }>(account, 'profile'),

    sync: (account: Account, context: InboxSyncContext<GmailState>): Promise<void> =>
      syncMailbox((path, parameters = {}) => {
        // Drops empty values, which URLSearchParams would otherwise write as the text "undefined":
        // { a: '1', b: undefined } becomes `?a=1`.
        const given = Object.entries(parameters).filter((entry): entry is [string, string] => !!entry[1]);
        return api(account, given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path);
      }, context),

    /**
     * The Message-ID to which answers to a sent e-mail will refer. Google may have replaced ours by its own.
     */
    async messageIdOf(account: Account, { id }: GmailDelivery): Promise<string | undefined> {
      const sent = await api<GmailMessage>(account, `messages/${encodeURIComponent(id)}?format=metadata`);
      return (await normalize(sent)).messageId;
    },

    /**
     * `recheck` is called right before the request, and throws if the e-mail must no longer be sent. An error
     * with `uncertain` means that the e-mail may have been sent nevertheless.
     */
    async send(
      account: Account,
      message: Buffer,
      { gmailThreadId }: GmailLetter,
      recheck: () => void,
    ): Promise<GmailDelivery> {
      // This first check spares fetching a token for an e-mail that is already stopped. With the
      // one in api, `recheck` runs twice for a normal send and three times after a 401, so it must
      // bear repeated calls.
      recheck();
      const delivery = await api<Partial<GmailDelivery>>(account, 'messages/send', {
        method: 'POST',
        body: { raw: message.toString('base64url'), ...(gmailThreadId && { threadId: gmailThreadId }) },
        beforeRequest: recheck,
      });
      // The request itself succeeded, so the e-mail may be on its way even without an id. The mark
      // tells callers not to treat this as a plain failure.
      if (!delivery.id) {
        const text = 'Google delivery confirmation was incomplete. Check Sent mail before retrying.';
        throw Object.assign(new Error(text), { uncertain: true });
      }
      return { ...delivery, id: delivery.id };
    },
  };
}

/**
 * Leaves a request without a body as it is; null would be written as JSON.
 */
const json = (body: unknown) => (body === undefined ? undefined : JSON.stringify(body));

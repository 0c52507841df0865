// The user's permission: short-lived access tokens, and the refresh token for new ones. They are stored
// encrypted with the account, and only decrypted when used.

import type { MailSecrets } from '../mail-secrets.ts';
import type { EmailStore } from '../store/store.ts';
import type { Configuration } from './configuration.ts';
import { GoogleError, request } from './http.ts';

export interface GmailTokenSet {
  access_token: string;
  refresh_token: string;
  expires_in?: number;
  scope?: string;
  /** When the access token expires, in milliseconds since 1970. */
  expires_at: number;
}

export interface TokenServices {
  store: Pick<EmailStore, 'getAccount' | 'updateInboxAccount'>;
  secrets: MailSecrets;
  configuration(): Configuration;
  tokenAddress: string;
}

const NEARLY_LAPSED_MS = 60_000;

export function createTokens({ store, secrets, configuration, tokenAddress }: TokenServices) {
  const refreshing = new Map<string, Promise<string>>();

  async function exchange(parameters: Record<string, string>): Promise<Partial<GmailTokenSet>> {
    const { clientId, clientSecret } = configuration();
    const client = { client_id: clientId, ...(clientSecret && { client_secret: clientSecret }) };
    const body = new URLSearchParams({ ...client, ...parameters });
    return request(tokenAddress, { method: 'POST', body });
  }

  async function refresh(accountId: string, sealed: string, tokens: GmailTokenSet): Promise<string> {
    const { refresh_token } = tokens;
    const answer = await exchange({ refresh_token, grant_type: 'refresh_token' });
    // The user may have disconnected the account in the meantime. Then the new token must not be stored.
    if (store.getAccount(accountId)?.oauth_secret_enc !== sealed) {
      throw new Error('Inbox connection changed. Try again.');
    }
    const renewed = { ...tokens, ...answer, expires_at: expiryOf(answer) };
    store.updateInboxAccount(accountId, {
      oauth_secret_enc: secrets.encryptSecret(JSON.stringify(renewed)),
    });
    return renewed.access_token;
  }

  return {
    exchange,

    /** An access token that is valid for at least a minute. With `force`, a new one. */
    async accessToken(accountId: string, force = false): Promise<string> {
      const running = refreshing.get(accountId);
      if (running) return running;
      const account = store.getAccount(accountId);
      const sealed = account?.oauth_secret_enc;
      if (!sealed || !account.inbox_enabled) throw new GoogleError(undefined, true);
      const tokens: GmailTokenSet = JSON.parse(secrets.decryptSecret({ secret_enc: sealed }));
      const holds = tokens.access_token && tokens.expires_at > Date.now() + NEARLY_LAPSED_MS;
      if (holds && !force) return tokens.access_token;
      const renewed = refresh(accountId, sealed, tokens).finally(() => refreshing.delete(accountId));
      refreshing.set(accountId, renewed);
      return renewed;
    },
  };
}

export const expiryOf = ({ expires_in }: Partial<GmailTokenSet>) =>
  Date.now() + (Number(expires_in) || 3600) * 1000;

import { onTestFinished } from 'vitest';
import { type LoopbackAnswer, serveLoopback } from '../../../src/platform/platform.ts';
import { createAccount } from '../../../src/shell/account/account.ts';
import { pressButton } from '../../account-service/press-button.ts';
import { keychain } from '../../store/temporary.ts';
import { testHost } from '../host.ts';

/** The account as in the application. Pass the host of an earlier one to simulate a restart. */
export function account(
  apiBaseUrl: string,
  { host = testHost(), secrets = keychain(), timeoutMs = 60_000 } = {},
) {
  const opened: URL[] = [];
  const shown: string[] = [];
  const made = createAccount(host.host, {
    apiBaseUrl,
    secrets,
    timeoutMs,
    openAddress: async (url) => opened.push(new URL(url)) > 0,
    onSignedIn: async () => void shown.push('main'),
    onSignedOut: async () => void shown.push('sign-in'),
  });
  const ask = async (channel: keyof typeof made.handlers, payload?: unknown) =>
    (made.handlers[channel] as (payload: unknown, caller: object) => unknown)(payload, { via: 'app' });

  return {
    ...made,
    host,
    ask,
    /** The pages that the window has shown, in order. */
    shown,
    /** Starts to sign in, and returns the address on which the application waits. */
    async begin(): Promise<string> {
      await ask('google-sign-in');
      return opened.at(-1)?.searchParams.get('callback') ?? '';
    },
    /** Signs in with the account service, like a person. */
    async signIn(): Promise<void> {
      const callback = await this.begin();
      await fetch(await pressButton(apiBaseUrl, callback));
    },
  };
}

/** A backend that gives the same answer to every request, or never answers. */
export async function strangeBackend(answer?: LoopbackAnswer): Promise<string> {
  const silence = Promise.withResolvers<LoopbackAnswer>();
  const { url, close } = await serveLoopback(() => answer ?? silence.promise);
  onTestFinished(async () => {
    silence.resolve({});
    await close();
  });
  return url;
}

/** A token in the right format. Only the backend could tell that it is not valid. */
export function token(claims: object): string {
  const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
  return `${encode({ alg: 'HS256' })}.${encode(claims)}.c2ln`;
}

export const IN_AN_HOUR = () => Math.floor(Date.now() / 1000) + 3600;

/** No server listens on this address. */
export const NOWHERE = 'http://127.0.0.1:9';

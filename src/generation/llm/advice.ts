// What only the user can do about a model that does not answer.

import { AI_PROVIDERS, type OwnProvider } from '../../shared/shared.ts';
import { isUnreachable } from '../http.ts';
import type { LlmError } from './call.ts';

const REFUSED_KEY = ['invalid_api_key', 'authentication_error', 'API_KEY_INVALID'];
const NO_CREDIT = ['insufficient_quota', 'billing_error'];

/** Undefined if the same call may work another time, or if nobody can tell. */
export function adviceFor(
  error: unknown,
  {
    provider,
    model,
    baseUrl,
    isCustom,
  }: { provider: OwnProvider; model: string; baseUrl: string; isCustom: boolean },
): string | undefined {
  const { status, codes = [], message } = error as LlmError;
  const { name: usual } = AI_PROVIDERS[provider];
  const name = isCustom ? `The server at ${baseUrl}` : usual;
  const has = (known: string[]) => codes.some((code) => known.includes(code));
  if (isUnreachable(error)) {
    // Only a server on this computer is the user's to start.
    const isOwn = (isCustom || provider === 'ollama') && isHere(baseUrl);
    return isOwn ? `${name} does not answer. Start it.` : undefined;
  }
  if (status === 402 || has(NO_CREDIT) || /credit balance is too low/i.test(message)) {
    return `${name} says that no credit is left. Add some there, or choose another model.`;
  }
  if (status === 404 || has(['model_not_found'])) {
    return provider === 'ollama'
      ? `Ollama does not have the model "${model}". Install it there, or choose another one.`
      : `${name} does not offer the model "${model}" any more. Choose another one.`;
  }
  if (status === 401 || has(REFUSED_KEY)) return `${name} refuses the key of this agent. Enter a new one.`;
  return undefined;
}

function isHere(address: string): boolean {
  const host = URL.parse(address)?.hostname ?? '';
  return host === 'localhost' || host === '[::1]' || host.startsWith('127.');
}

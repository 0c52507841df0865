// The addresses of the providers.

import { AI_PROVIDERS, HOSTED, type OwnProvider } from '../../shared/shared.ts';

export type ProviderEndpoints = Record<OwnProvider, string>;

/**
 * The providers' own addresses. For tests and the sandbox, `TARVO_PROVIDERS_URL` can name one server that
 * replaces all of them, with the same paths.
 */
export function providerEndpoints(server = process.env.TARVO_PROVIDERS_URL): ProviderEndpoints {
  const { [HOSTED]: _hosted, ...own } = AI_PROVIDERS;
  const at = (address: string) =>
    server ? new URL(server).origin + new URL(address).pathname.replace(/\/$/, '') : address;
  return Object.fromEntries(
    Object.entries(own).map(([provider, { address }]) => [provider, at(address)]),
  ) as ProviderEndpoints;
}

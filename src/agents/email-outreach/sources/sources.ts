// Where the e-mail agent finds businesses and people. All sources have the same interface. If one fails, the
// others still run.

import type { Page } from 'puppeteer-core';
import { type EmailSource, messageOf } from '../../../shared/shared.ts';
import { say } from '../../common/common.ts';
import type { DiscoveryContext, EmailConfig, ProspectCandidate } from '../candidate.ts';
import type { DiscoveryAdapter } from './adapter.ts';
import { github } from './github.ts';
import { googleLocal } from './google-local.ts';
import { hackerNews } from './hacker-news.ts';
import { productHunt } from './product-hunt.ts';

export type { DiscoveryAdapter } from './adapter.ts';
export { domainOf, ownDomain, ownSite } from './own-site.ts';

export const ADAPTERS = {
  'google-local': googleLocal,
  'product-hunt': productHunt,
  'hacker-news': hackerNews,
  github,
} satisfies Record<EmailSource, DiscoveryAdapter>;

/** The sources that a campaign uses, in its order. */
export function enabledAdapters({
  discoverySources,
  localSearchQueries,
}: Pick<EmailConfig, 'discoverySources' | 'localSearchQueries'>): DiscoveryAdapter[] {
  const ids: string[] = discoverySources?.length ? discoverySources : Object.keys(ADAPTERS);
  return ids
    .filter((id): id is EmailSource => Object.hasOwn(ADAPTERS, id))
    .filter((id) => id !== 'google-local' || localSearchQueries?.length)
    .map((id) => ADAPTERS[id]);
}

/** Throws only a `RateLimitError`. After any other error the source has found nobody. */
export async function runAdapter(
  adapter: DiscoveryAdapter,
  page: Page | null,
  context: DiscoveryContext,
): Promise<ProspectCandidate[]> {
  try {
    return await adapter.discover(adapter.needsPage ? page : null, context);
  } catch (error) {
    if ((error as Error | undefined)?.name === 'RateLimitError') throw error;
    say(context, `⚠️ ${adapter.label} discovery failed: ${messageOf(error)}`);
    return [];
  }
}

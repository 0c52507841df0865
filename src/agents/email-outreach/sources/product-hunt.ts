// Finds products that were launched on Product Hunt lately, from its public feed.

import { linkTarget } from '../../../generation/generation.ts';
import { messageOf } from '../../../shared/shared.ts';
import { say } from '../../common/common.ts';
import type { DiscoveryContext, ProspectCandidate } from '../candidate.ts';
import { type DiscoveryAdapter, SEARCH_DAYS } from './adapter.ts';
import { type Launch, readLaunches } from './launch-feed.ts';
import { domainOf, siteOf } from './own-site.ts';

const FEED = 'https://www.producthunt.com/feed';
const WINDOW = 12;
const MAX_CANDIDATES = 10;

const MAX_HOPS = 3;
const HOP_MS = 12_000;
/** A short browser name: Product Hunt's links refuse the usual longer one. */
const REDIRECT_HEADERS = {
  'user-agent': 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/131.0.0.0 Safari/537.36',
  accept: '*/*',
};
const TRACKING = ['ref', 'utm_source', 'utm_medium', 'utm_campaign'];

interface ProductHunt extends DiscoveryAdapter {
  /** The product's own site; null when the launch leads to none, or to a page on somebody else's. */
  resolveWebsite(
    page: null | unknown,
    candidate: Pick<ProspectCandidate, 'phOutbound'>,
    context?: Pick<DiscoveryContext, 'unanswered'>,
  ): Promise<string | null>;
}

export const productHunt: ProductHunt = {
  id: 'product-hunt',
  label: 'Product Hunt',
  needsPage: false,

  async discover(_page, context) {
    const launches = await readFeed(context);
    if (launches.length === 0) return [];
    const { perSourceOffsets: offsets } = context.state;
    const start = (offsets.ph++ * WINDOW) % launches.length;
    say(context, `🚀 Found ${launches.length} Product Hunt launches`);
    const found: ProspectCandidate[] = [];
    for (let n = 0; n < WINDOW && found.length < MAX_CANDIDATES; n++) {
      const candidate = candidateOf(launches[(start + n) % launches.length]);
      if (context.accept(candidate)) found.push(candidate);
    }
    return found;
  },

  async resolveWebsite(_page, { phOutbound }, context) {
    let url = phOutbound;
    try {
      for (let hop = 0; url && hop < MAX_HOPS; hop++) {
        url = await linkTarget(url, { headers: REDIRECT_HEADERS, timeoutMs: HOP_MS });
        if (url && !isProductHunt(url)) return siteOf(withoutTracking(url)).siteUrl;
      }
    } catch {
      context?.unanswered();
    }
    return null;
  },
};

async function readFeed(context: DiscoveryContext): Promise<Launch[]> {
  const known = context.cacheGet<Launch[]>('ph:feed', SEARCH_DAYS);
  if (known) return known;
  say(context, '🚀 Reading the Product Hunt launch feed');
  try {
    const feed = await context.httpsGetText(FEED, { accept: 'application/atom+xml, application/xml' });
    const launches = readLaunches(feed);
    if (launches.length > 0) context.cacheSet('ph:feed', launches);
    else say(context, '⚠️ Product Hunt feed returned no launches');
    return launches;
  } catch (error) {
    say(context, `⚠️ Product Hunt feed unreachable: ${messageOf(error)}`);
    return [];
  }
}

const candidateOf = ({ slug, name, tagline, maker, launchUrl, outbound }: Launch): ProspectCandidate => ({
  identityKeys: [`ph:${slug}`],
  source: 'product-hunt',
  name: null,
  company: name,
  domain: null,
  siteUrl: null,
  sourceUrl: launchUrl,
  phOutbound: outbound,
  evidence: `Product Hunt launch: ${name}${tagline && ` — ${tagline}`}${maker && ` (posted by ${maker})`}`,
});

const isProductHunt = (url: string) => /^(.+\.)?producthunt\.com$/.test(domainOf(url) ?? '');

function withoutTracking(address: string): string {
  const url = new URL(address);
  for (const name of TRACKING) url.searchParams.delete(name);
  return url.href;
}

// Tells whose site an address belongs to. Many people give a page on somebody else's site as their own; the
// contacts there would lead to the wrong company.

import { readPageWords } from '../../../generation/generation.ts';
import type { ProspectCandidate, ResearchContext } from '../candidate.ts';
import { wholeWords } from '../people/company-matcher.ts';
import { openSite } from '../people/company-site.ts';

/** Sites on which many people have a page, including their subdomains. */
const SHARED_HOSTS =
  `apple.com bsky.app codeberg.org discord.com discord.gg facebook.com github.com gitlab.com google.com
  huggingface.co instagram.com linkedin.com linktr.ee medium.com npmjs.com producthunt.com pypi.org reddit.com substack.com
  t.co t.me threads.com threads.net tiktok.com twitter.com wikipedia.org x.com ycombinator.com youtu.be youtube.com`.split(
    /\s+/,
  );

/** In lower case, without a leading "www."; null for an incomplete address. */
export function domainOf(address: string | null | undefined): string | null {
  const host = URL.parse(address ?? '')?.hostname;
  return host?.toLowerCase().replace(/^www\./, '') || null;
}

const isSharedHost = (domain: string): boolean =>
  SHARED_HOSTS.some((place) => domain === place || domain.endsWith(`.${place}`));

interface Site {
  siteUrl: string | null;
  domain: string | null;
}

/** The site of an address; both values are null on a site that many people share. */
export function siteOf(address: string | null | undefined): Site {
  const domain = domainOf(address);
  return domain && !isSharedHost(domain)
    ? { siteUrl: address ?? null, domain }
    : { siteUrl: null, domain: null };
}

/**
 * Like `siteOf`, for an address that people give as their own site. An address with a path gets no domain
 * yet, since it may be a page on a booking portal. `ownDomain` checks that.
 */
export function ownSite(address: string | null | undefined): Site {
  const site = siteOf(address);
  return site.siteUrl && !isFrontPage(site.siteUrl) ? { ...site, domain: null } : site;
}

const TRACKING = /^(utm_\w+|ref|source|gclid|fbclid|y_source)$/;

function isFrontPage(address: string): boolean {
  const url = URL.parse(address);
  const asks = [...(url?.searchParams.keys() ?? [])].some((name) => !TRACKING.test(name));
  return !asks && /^\/(index\.\w+)?$/.test(url?.pathname ?? '');
}

type Named = Pick<ProspectCandidate, 'siteUrl' | 'company' | 'name'>;

/** The site's domain if its front page contains their name; null if it does not, or does not load. */
export async function ownDomain(
  { siteUrl, company, name }: Named,
  context: Pick<ResearchContext, 'httpsGetText' | 'unanswered'>,
): Promise<string | null> {
  const { domain } = ownSite(siteUrl);
  const host = domainOf(siteUrl);
  if (domain || !host || isSharedHost(host)) return domain;
  const site = openSite(host, context);
  const { title, description } = readPageWords(await site.read(''));
  if (!site.isWhole()) {
    context.unanswered();
    return null;
  }
  const names = [company, name].filter((one) => typeof one === 'string');
  return names.some((one) => bearsName(title, one) || bearsName(description, one)) ? host : null;
}

const MIN_NAME = 3;

/**
 * Compares names loosely: branches add their town, and front pages a slogan, as in "Barber Jones | Cuts and
 * shaves".
 */
function bearsName(text: string, name: string): boolean {
  const [called, said] = [name, text].map(wholeWords);
  const parts = text.split(/[|–—:·•]|\s-\s/).map(wholeWords);
  const isPart = (part: string) => part.trim().includes(' ') && called.includes(part);
  return called.trim().length >= MIN_NAME && (said.includes(called) || parts.some(isPart));
}

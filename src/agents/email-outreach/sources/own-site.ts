// Whose site an address is. Many name a page on somebody else's site as theirs: whoever read the contacts there
// would write to the wrong company.

/** They and all below them hold pages of many people. */
const OF_MANY =
  `apple.com bsky.app codeberg.org discord.com discord.gg facebook.com github.com gitlab.com google.com
  huggingface.co instagram.com linkedin.com linktr.ee medium.com npmjs.com producthunt.com pypi.org reddit.com substack.com
  t.co t.me threads.com threads.net tiktok.com twitter.com wikipedia.org x.com ycombinator.com youtu.be youtube.com`.split(
    /\s+/,
  );

/** In lower case, without a leading "www."; null for what is no whole address. */
export function domainOf(address: string | null | undefined): string | null {
  const host = URL.parse(address ?? '')?.hostname;
  return host?.toLowerCase().replace(/^www\./, '') || null;
}

export const isOfMany = (domain: string): boolean =>
  OF_MANY.some((place) => domain === place || domain.endsWith(`.${place}`));

/** Site and domain of whoever names this address as theirs; both null when it is somebody else's. */
export function ownSite(address: string | null | undefined): {
  siteUrl: string | null;
  domain: string | null;
} {
  const domain = domainOf(address);
  return domain && !isOfMany(domain) ? { siteUrl: address ?? null, domain } : { siteUrl: null, domain: null };
}

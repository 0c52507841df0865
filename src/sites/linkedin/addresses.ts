// Addresses of the site, and the ids of posts in them.

export const siteUrl = 'https://www.linkedin.com/';
export const feedUrl = `${siteUrl}feed/`;

export const connectionsUrl = `${siteUrl}mynetwork/invite-connect/connections/`;

/** Searches for the latest posts that contain these words. */
export const contentSearchUrl = (keywords: string) =>
  `${siteUrl}search/results/content/?keywords=${encodeURIComponent(keywords)}&sortBy=%22date%22`;

export const postUrl = (urn: string) => `${feedUrl}update/${urn}/`;

/** The site's own id of a post. People and companies have other kinds of ids. Also used inside pages. */
export const POST_URN = 'urn:li:(?:activity|share|ugcPost):\\d+';

/** The id of a post; empty for other addresses. */
export function postIdFromUrl(url: string): string {
  const forms = [
    /urn:li:activity:(\d+)/,
    /activity[:-](\d+)/,
    /(?:ugcPost|share)[:-](\d+)/,
    // The address of a post ends in a few of its words and its number.
    /-(\d{15,})/,
  ];
  for (const form of forms) {
    const id = form.exec(decoded(url))?.[1];
    if (id) return id;
  }
  return '';
}

/** A post's permanent address without tracking parameters; undefined for other addresses. */
export function permalink(address: string): string | undefined {
  const url = URL.parse(address.trim());
  if (!url || !/(^|\.)linkedin\.com$/.test(url.hostname)) return undefined;
  if (!/^\/(posts|feed\/update)\/./i.test(url.pathname)) return undefined;
  return `${url.origin}${url.pathname}`.replace(/\/+$/, '');
}

function decoded(url: string): string {
  try {
    return decodeURIComponent(url);
  } catch {
    return url;
  }
}

// Addresses of the site.

export const siteUrl = 'https://x.com/';
export const homeUrl = `${siteUrl}home`;

export const profileUrl = (handle: string) => `${siteUrl}${encodeURIComponent(handle)}`;

export const postUrl = (handle: string, id: string) => `${siteUrl}${handle}/status/${id}`;

/** A search for the latest posts in English. */
export const searchUrl = (query: string) => `${siteUrl}search?q=${encodeURIComponent(query)}&f=live&lang=en`;

/** The path of a post, with its id. The pages of its pictures do not match. Also used inside pages. */
export const STATUS_PATH = '^/(?:\\w+|i/web)/status/(\\d+)/?$';

/** The id in a post's address; undefined for any other address. */
export function statusId(url: string): string | undefined {
  if (!URL.canParse(url, siteUrl)) return undefined;
  const { hostname, pathname } = new URL(url, siteUrl);
  return isSite(hostname) ? new RegExp(STATUS_PATH).exec(pathname)?.[1] : undefined;
}

/** Whether this is the site's host. Its former name still works. */
export function isSite(hostname: string): boolean {
  return /^(www\.)?(x|twitter)\.com$/.test(hostname);
}

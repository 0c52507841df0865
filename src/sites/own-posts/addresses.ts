// Addresses of posts on X and Threads, and the authors in them.

export type OwnPostSite = 'twitter' | 'threads';

const SITES: Record<OwnPostSite, { home: string; profile: string; post: string; address: RegExp }> = {
  twitter: {
    home: 'https://x.com',
    profile: '/',
    post: '/status/',
    address: /^https?:\/\/(?:(?:www|mobile)\.)?(?:x|twitter)\.com\/(?:i\/)?(\w{1,15})\/status\/(\d{5,25})/i,
  },
  threads: {
    home: 'https://www.threads.com',
    profile: '/@',
    post: '/post/',
    address: /^https?:\/\/(?:www\.)?threads\.(?:com|net)\/@([\w.]{1,30})\/post\/([\w-]{5,40})/i,
  },
};

export interface PostAddress {
  id: string;
  /** The author in lower case. X also has short addresses for posts, which do not contain the real author. */
  handle: string;
}

export function postIdFromUrl(site: OwnPostSite, url: string | null | undefined): PostAddress | null {
  const [, handle, id] = SITES[site].address.exec(url ?? '') ?? [];
  return id ? { id, handle: handle.toLowerCase() } : null;
}

export function profileAddress(site: OwnPostSite, handle: string): string {
  const { home, profile } = SITES[site];
  return `${home}${profile}${handle}`;
}

/** The page with a person's replies, each below the post that it answers. */
export function repliesAddress(site: OwnPostSite, handle: string): string {
  return `${profileAddress(site, handle)}/${site === 'threads' ? 'replies' : 'with_replies'}`;
}

export function postAddress(site: OwnPostSite, handle: string, id: string): string {
  return `${profileAddress(site, handle)}${SITES[site].post}${id}`;
}

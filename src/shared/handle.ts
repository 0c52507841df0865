// Handles as people type them, brought to the one form in which they are compared.

/** Trimmed, without one leading at-sign, in lower case; empty for a missing one. */
export function normHandle(handle: unknown): string {
  return String(handle ?? '')
    .trim()
    .replace(/^@/, '')
    .trim()
    .toLowerCase();
}

/**
 * Whether two names may mean one person: people write "Ada", "Ada L." or what stands in the address of their
 * profile where a site shows their name in full.
 */
export function mayBeSamePerson(one: string, other: string): boolean {
  const [words, others] = [one, other].map(
    (name) => (linkedinSlug(name) ?? name).toLowerCase().match(/\p{L}+/gu) ?? [],
  );
  const isIn = (word: string, all: string[]) =>
    all.some((other) => other === word || (word.length === 1 && other.startsWith(word)));
  if (words.length === 0 || others.length === 0) return false;
  return words.every((word) => isIn(word, others)) || others.every((word) => isIn(word, words));
}

/**
 * The slug in the address or path of a LinkedIn profile, decoded and in lower case; undefined for
 * anything else, a bare word included.
 */
export const linkedinSlug = (address: unknown): string | undefined => slugIn(address)?.toLowerCase();

function slugIn(address: unknown): string | undefined {
  const text = String(address ?? '')
    .trim()
    .replace(/^(?=([\w-]+\.)*linkedin\.com\/)/i, 'https://');
  try {
    const { hostname, pathname } = new URL(text, 'https://www.linkedin.com');
    if (!/(^|\.)linkedin\.com$/.test(hostname)) return undefined;
    const slug = /^\/in\/([^/]+)/i.exec(pathname)?.[1];
    return slug && decodeURIComponent(slug).normalize('NFC');
  } catch {
    return undefined;
  }
}

/** The one address of a LinkedIn profile. */
export function linkedinProfileUrl(slug: string): string {
  return `https://www.linkedin.com/in/${encodeURIComponent(slug)}/`;
}

/** The address of the profile that a link leads to. A link may hold an id, in which capitals count. */
export function linkedinProfileAt(address: unknown): string | undefined {
  const slug = slugIn(address);
  return slug && linkedinProfileUrl(slug);
}

/** The path of an address on a site, also without its "https://"; undefined for every other text. */
function pathOn(site: RegExp, typed: string): string | undefined {
  const url = URL.parse(/^https?:\/\//i.test(typed) ? typed : `https://${typed}`);
  return url && site.test(url.hostname) ? url.pathname : undefined;
}

/**
 * Reads an account's name as people enter it: bare, with a sign before it, or as the address of its profile.
 * Empty for what names no account, such as the address of a post.
 */
const accountOn =
  (site: RegExp, form: RegExp, pages: RegExp, profile = /^\/@?([^/]+)/) =>
  (typed: unknown): string => {
    const text = String(typed ?? '').trim();
    const path = pathOn(site, text);
    const name =
      path === undefined ? text.replace(/^(@|\/?u\/)+/i, '').trim() : (profile.exec(path)?.[1] ?? '');
    return form.test(name) && !(path && pages.test(name)) ? name : '';
  };

/** An account on X, as it is written there. */
export const xHandle = accountOn(
  /(^|\.)(x|twitter)\.com$/,
  /^\w{1,15}$/,
  /^(compose|explore|hashtag|home|i|intent|jobs|login|messages|notifications|search|settings|share)$/i,
);

export const threadsHandle = accountOn(
  /(^|\.)threads\.(com|net)$/,
  /^[\w.]{1,30}$/,
  /^(activity|login|search|settings|t)$/i,
);

const onInstagram = accountOn(
  /(^|\.)instagram\.com$/,
  /^[\w.]{1,30}$/,
  /^(accounts|direct|explore|p|reels?|share|tv)$/i,
  /^\/(?:stories\/(?!highlights\/))?@?([^/]+)/i,
);

/** An account on Instagram, in lower case. */
export const instagramHandle = (typed: unknown): string => onInstagram(typed).toLowerCase();

const REDDIT = /(^|\.)reddit\.com$/;

/** The user's own account on Reddit, without "u/" before it. */
export const redditAccount = accountOn(REDDIT, /^[\w-]{1,30}$/, /^me$/i, /^\/(?:u|user)\/([^/]+)/i);

/** A name as Reddit's pages write it, without "u/" before it. */
export function redditUserName(name: string | null | undefined): string {
  return (name ?? '')
    .trim()
    .replace(/^\/?u\//i, '')
    .trim();
}

/** A community's name on Reddit without "r/" before it, also out of an address. */
export function subredditName(typed: string): string {
  const text = typed.trim();
  return (/^\/*r\/+([^/?#]*)/i.exec(pathOn(REDDIT, text) ?? text)?.[1] ?? text).trim();
}

/** LinkedIn's users are known by their name or by the slug in the address of their profile. */
export const linkedinName = (typed: unknown): string =>
  linkedinSlug(typed) ??
  String(typed ?? '')
    .trim()
    .replace(/^@+\s*|\/+$/g, '');

/** The name of a Page or a person on Facebook, or what stands for it in their address. */
export function facebookName(typed: unknown): string {
  const text = String(typed ?? '').trim();
  const path = pathOn(/(^|\.)(facebook|fb)\.com$/, text);
  return path === undefined ? text : (/^\/([^/]+)/.exec(path)?.[1] ?? '').replace(/^profile\.php$/, '');
}

/** The full address of a web site, also when typed without its beginning; undefined for anything else. */
export function webAddress(typed: unknown): string | undefined {
  const text = String(typed ?? '').trim();
  const url = URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`);
  return url && /^https?:$/.test(url.protocol) && url.hostname.includes('.') ? url.href : undefined;
}

// Converts handles that people type into one form, so that they can be compared.

/** Trimmed, without one leading "@", in lower case; empty when there is no handle. */
export function normHandle(handle: unknown): string {
  return String(handle ?? '')
    .trim()
    .replace(/^@/, '')
    .trim()
    .toLowerCase();
}

/**
 * Whether two names may belong to the same person. People enter "Ada", "Ada L." or the name in their
 * profile's address, while a site shows the full name.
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

/** Whether two names differ in nothing but accents, case, spaces and the order of their words. */
export function isSameName(one: string, other: string): boolean {
  const [words, others] = [one, other].map(
    (name) =>
      name
        .normalize('NFKD')
        .replace(/[\u0300-\u036f]/g, '')
        // "ß" has no accent, but becomes "SS".
        .toUpperCase()
        .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [],
  );
  if (words.length === 0) return false;
  return words.join('') === others.join('') || words.sort().join(' ') === others.sort().join(' ');
}

/**
 * The slug in the address or path of a LinkedIn profile, decoded and in lower case. Undefined for anything
 * else, even for a single word.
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

/** The canonical address of a LinkedIn profile. */
export function linkedinProfileUrl(slug: string): string {
  return `https://www.linkedin.com/in/${encodeURIComponent(slug)}/`;
}

/** The address of the profile that a link leads to. The link may contain an id, which is case-sensitive. */
export function linkedinProfileAt(address: unknown): string | undefined {
  const slug = slugIn(address);
  return slug && linkedinProfileUrl(slug);
}

/** The path of an address on a site, with or without "https://"; undefined for any other text. */
function pathOn(site: RegExp, typed: string): string | undefined {
  const url = URL.parse(/^https?:\/\//i.test(typed) ? typed : `https://${typed}`);
  return url && site.test(url.hostname) ? url.pathname : undefined;
}

/**
 * Reads an account name as people enter it: the name alone, with a prefix, or as the address of the profile.
 * Empty for anything that names no account, such as the address of a post.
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

/** The handle of an X account, in its original upper and lower case. */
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

/** The handle of an Instagram account, in lower case. */
export const instagramHandle = (typed: unknown): string => onInstagram(typed).toLowerCase();

const REDDIT = /(^|\.)reddit\.com$/;

/** The user's own Reddit account, without "u/". */
export const redditAccount = accountOn(REDDIT, /^[\w-]{1,30}$/, /^me$/i, /^\/(?:u|user)\/([^/]+)/i);

/** A user name as Reddit's pages write it, without "u/". */
export function redditUserName(name: string | null | undefined): string {
  return (name ?? '')
    .trim()
    .replace(/^\/?u\//i, '')
    .trim();
}

/** The name of a subreddit, without "r/". Also accepts its address. */
export function subredditName(typed: string): string {
  const text = typed.trim();
  return (/^\/*r\/+([^/?#]*)/i.exec(pathOn(REDDIT, text) ?? text)?.[1] ?? text).trim();
}

/** A LinkedIn user, given by name or by the slug in the profile's address. */
export const linkedinName = (typed: unknown): string =>
  linkedinSlug(typed) ??
  String(typed ?? '')
    .trim()
    .replace(/^@+\s*|\/+$/g, '');

/** A Page or a person on Facebook, given by name or by the name in the profile's address. */
export function facebookName(typed: unknown): string {
  const text = String(typed ?? '').trim();
  const path = pathOn(/(^|\.)(facebook|fb)\.com$/, text);
  return path === undefined ? text : (/^\/([^/]+)/.exec(path)?.[1] ?? '').replace(/^profile\.php$/, '');
}

/** The full address of a web site, also when it was typed without "https://"; undefined for anything else. */
export function webAddress(typed: unknown): string | undefined {
  const text = String(typed ?? '').trim();
  const url = URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`);
  return url && /^https?:$/.test(url.protocol) && url.hostname.includes('.') ? url.href : undefined;
}

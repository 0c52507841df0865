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

/** The same for a link to it. Some hold an id in place of a name, and in those capitals count. */
export function linkedinProfileAt(address: unknown): string | undefined {
  const slug = slugIn(address);
  return slug && linkedinProfileUrl(slug);
}

/** A community's name on Reddit, without "r/" before it. */
export function subredditName(name: string): string {
  return name
    .trim()
    .replace(/^\/?r\//i, '')
    .trim();
}

/** A Reddit user's name without "u/" before it. */
export function redditUserName(name: string | null | undefined): string {
  return (name ?? '')
    .trim()
    .replace(/^\/?u\//i, '')
    .trim();
}

/** From a handle as people type it or the address of a profile; empty for what names no profile. */
export function instagramHandle(value: unknown): string {
  const text = String(value ?? '').trim();
  const profile = /^(?:https?:\/\/)?(?:www\.)?instagram\.com\/([^/?#]*)/i.exec(text);
  const handle = (profile ? profile[1] : text.replace(/^@+/, '')).toLowerCase();
  return /^[a-z0-9._]{1,30}$/.test(handle) ? handle : '';
}

/** The full address of a web site that was perhaps typed without its beginning; undefined for anything else. */
export function webAddress(typed: unknown): string | undefined {
  const text = String(typed ?? '').trim();
  const url = URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`);
  return url && /^https?:$/.test(url.protocol) && url.hostname.includes('.') ? url.href : undefined;
}

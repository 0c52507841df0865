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
export function linkedinSlug(address: unknown): string | undefined {
  const text = String(address ?? '')
    .trim()
    .replace(/^(?=([\w-]+\.)*linkedin\.com\/)/i, 'https://');
  try {
    const { hostname, pathname } = new URL(text, 'https://www.linkedin.com');
    if (!/(^|\.)linkedin\.com$/.test(hostname)) return undefined;
    const slug = /^\/in\/([^/]+)/i.exec(pathname)?.[1];
    return slug && decodeURIComponent(slug).toLowerCase().normalize('NFC');
  } catch {
    return undefined;
  }
}

/** The one address of a LinkedIn profile. */
export function linkedinProfileUrl(slug: string): string {
  return `https://www.linkedin.com/in/${encodeURIComponent(slug)}/`;
}

/** A community's name on Reddit, without "r/" before it. */
export function subredditName(name: string): string {
  return name
    .trim()
    .replace(/^\/?r\//i, '')
    .trim();
}

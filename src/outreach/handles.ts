// The keys under which people are stored. For X and Reddit it is the plain handle, for LinkedIn
// `linkedin:<slug>`, and for Instagram a separate key for each sending account and agent:
// `instagram:<account>::<agent>::<handle>`.

import { normHandle } from '../shared/shared.ts';

const PREFIX = /^(linkedin|instagram):/;

export function storageHandle(
  platform: string | null | undefined,
  handle: unknown,
  account?: string | null,
  agentId?: string | null,
): string {
  const person = normHandle(normHandle(publicHandle(handle, platform)).replace(PREFIX, ''));
  if (platform === 'linkedin-outreach') return `linkedin:${slugKey(person)}`;
  if (platform !== 'instagram-dm') return person;
  const scope = [normHandle(account), agentKey(agentId)];
  return scope.every(Boolean) ? `instagram:${scope.join('::')}::${person}` : `instagram:${person}`;
}

/**
 * The key of a person in the table `prospects`. In other tables, the agent tells which site a plain handle
 * belongs to. Here, an X user and a Reddit user with the same name would otherwise share a row.
 */
export function profileKey(
  platform: string | null | undefined,
  handle: unknown,
  account?: string | null,
  agentId?: string | null,
): string {
  const key = lookupHandle(handle, platform, account, agentId);
  return platform === 'reddit-dm' ? `reddit:${key}` : key;
}

/** SQL: joins the recipients of the messages `m` as `p`. */
export const JOIN_PROFILES = `
  LEFT JOIN prospects p ON p.handle = iif(m.platform = 'reddit-dm', 'reddit:' || m.handle, m.handle)`;

/** The handle on the site, from the stored key. */
export function publicHandle(handle: unknown, platform: string | null | undefined): string {
  const text = String(handle ?? '');
  if (platform === 'linkedin-outreach') return text.replace(/^linkedin:/, '');
  if (platform !== 'instagram-dm') return text;
  return (
    text
      .replace(/^instagram:/, '')
      .split('::')
      .at(-1) ?? ''
  );
}

/** The handle in the form that people read. */
export function shownHandle(handle: unknown, platform: string | null | undefined): string {
  const name = publicHandle(handle, platform);
  return platform === 'linkedin-outreach' ? plainSlug(name) : name;
}

/** Without a platform, the handle is assumed to be from X or Reddit, or to be a complete stored key. */
export function lookupHandle(
  handle: unknown,
  platform?: string | null,
  account?: string | null,
  agentId?: string | null,
): string {
  return platform ? storageHandle(platform, handle, account, agentId) : normHandle(handle);
}

/**
 * The key of a LinkedIn person. The slug is encoded as in the site's addresses: everything except letters,
 * digits, "-", ".", "_" and "~". Agents read slugs from there.
 */
export function slugKey(slug: unknown): string {
  const encoded = encodeURIComponent(plainSlug(normHandle(slug)).toWellFormed());
  return encoded.replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`).toLowerCase();
}

/**
 * Normalises a LinkedIn slug, which can be percent-encoded or not, with accents as one character or two, in
 * any case. Invalid encodings stay unchanged.
 */
export function plainSlug(slug: unknown): string {
  const text = String(slug ?? '');
  let decoded = text;
  try {
    decoded = decodeURIComponent(text);
  } catch {}
  return decoded.toLowerCase().normalize('NFC');
}

function agentKey(agentId: unknown): string {
  return String(agentId ?? '')
    .trim()
    .toLowerCase()
    .replaceAll(':', '_');
}

/** The name without the "@" or "u/" that people write before it. */
export const accountKey = (name: string) => normHandle(name).replace(/^u\//, '');

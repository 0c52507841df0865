// The key under which a person is stored. X and Reddit people have their bare handle, LinkedIn people
// `linkedin:<slug>`, and Instagram people a key for each sending account and agent:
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
 * The key of a person in `prospects`. Messages and verdicts name an agent, which tells the site of a bare
 * handle; here the X user and the Reddit user of one name would otherwise share a row.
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

/** Joins the recipients of the messages `m` as `p`. */
export const JOIN_PROFILES = `
  LEFT JOIN prospects p ON p.handle = iif(m.platform = 'reddit-dm', 'reddit:' || m.handle, m.handle)`;

/** The handle that the site knows, read back from a storage handle. */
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

/** The handle as people read it. */
export function shownHandle(handle: unknown, platform: string | null | undefined): string {
  const name = publicHandle(handle, platform);
  return platform === 'linkedin-outreach' ? plainSlug(name) : name;
}

/** Without a platform the handle is taken for one of X or Reddit, or for a whole storage handle. */
export function lookupHandle(
  handle: unknown,
  platform?: string | null,
  account?: string | null,
  agentId?: string | null,
): string {
  return platform ? storageHandle(platform, handle, account, agentId) : normHandle(handle);
}

/**
 * The key of a LinkedIn person, as the site writes it in addresses: all but letters, digits, "-", ".", "_"
 * and "~" is encoded. Agents take slugs from there.
 */
export function slugKey(slug: unknown): string {
  const encoded = encodeURIComponent(plainSlug(normHandle(slug)).toWellFormed());
  return encoded.replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`).toLowerCase();
}

/**
 * One form for all ways to write a LinkedIn slug: percent-encoded as in addresses or plain, accents as one
 * character or two, any letter case. A broken escape stays as it is.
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

/** The name without "@" or "u/", which people put before it. */
export const accountKey = (name: string) => normHandle(name).replace(/^u\//, '');

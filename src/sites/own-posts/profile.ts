// Decides which rows of a profile are recent posts of the user, whether written by an agent or by the user.

import { HOUR, MINUTE, type Ms, normHandle } from '../../shared/shared.ts';
import { type OwnPostSite, postAddress, postIdFromUrl } from './addresses.ts';
import type { PostRow } from './rows.ts';

export const WATCHED_MS = 72 * HOUR;
/** How far in the future a post's time may be, since clocks differ. */
const AHEAD_MS = 10 * MINUTE;

export interface ProfilePost {
  postId: string;
  postUrl: string;
  postText: string;
  publishedAt: Ms;
}

/** The user's recent posts, newest first. */
export function pickProfilePosts(
  rows: PostRow[],
  options: { platform: OwnPostSite; handle: string; now?: Ms; maxAgeMs?: Ms },
): ProfilePost[] {
  const { platform, now = Date.now(), maxAgeMs = WATCHED_MS } = options;
  const handle = normHandle(options.handle);
  const posts = new Map<string, ProfilePost>();
  for (const { url, text, datetime, replyingTo, promoted } of rows) {
    const address = postIdFromUrl(platform, url);
    const publishedAt = Date.parse(datetime ?? '');
    // When the user has reposted a post, its address contains the name of the original author.
    const isOwn = handle !== '' && address?.handle === handle && !promoted && !replyingTo?.length;
    const isRecent = now - publishedAt < maxAgeMs && publishedAt - now <= AHEAD_MS;
    if (!address || !isOwn || !isRecent || posts.has(address.id)) continue;
    const postUrl = postAddress(platform, handle, address.id);
    posts.set(address.id, { postId: address.id, postUrl, postText: text, publishedAt });
  }
  return [...posts.values()].sort((one, other) => other.publishedAt - one.publishedAt);
}

/**
 * What a scan found. It shows whether the account has no new posts, or whether the page did not show them.
 */
export function profileScanDiagnostics(
  rows: PostRow[],
  { platform, handle }: { platform: OwnPostSite; handle: string },
) {
  const addressed = rows.flatMap(({ url, datetime }) => {
    const address = postIdFromUrl(platform, url);
    return address ? [{ ...address, at: Date.parse(datetime ?? '') }] : [];
  });
  const own = addressed.filter((post) => post.handle === normHandle(handle));
  const newest = Math.max(...own.map(({ at }) => at).filter(Number.isFinite));
  return {
    rows: rows.length,
    linked: addressed.length,
    own: own.length,
    newestOwnAt: Number.isFinite(newest) ? new Date(newest).toISOString() : null,
  };
}

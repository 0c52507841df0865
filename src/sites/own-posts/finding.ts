// Whether a text stands on a site already, when nobody knows what became of an earlier attempt.

import type { Page } from 'puppeteer-core';
import type { Iso, Ms } from '../../shared/shared.ts';
import type { OwnPostSite } from './addresses.ts';
import { pickProfilePosts } from './profile.ts';
import { readProfilePosts } from './reading.ts';

const COMPARED = 60;

/** Looks for a post among those on the own profile since then. Throws when the profile cannot be read. */
export async function findOwnPost(
  page: Page,
  { platform, handle, text, since }: { platform: OwnPostSite; handle: string; text: string; since: Ms },
): Promise<{ postUrl: string; postedAt: Iso } | undefined> {
  const profile = await readProfilePosts(page, { platform, handle });
  // Somebody without any post has none that matches.
  if (profile.kind === 'failed' && profile.reason !== 'no_rows') throw new Error(profile.reason);
  const rows = profile.kind === 'ok' ? profile.rows : [];
  const opening = openingOf(text);
  const found = pickProfilePosts(rows, { platform, handle }).find(
    ({ postText, publishedAt }) => publishedAt >= since && openingOf(postText) === opening,
  );
  return found && { postUrl: found.postUrl, postedAt: new Date(found.publishedAt).toISOString() };
}

/** Sites cut long texts and draw signs in ways of their own. */
function openingOf(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '')
    .slice(0, COMPARED);
}

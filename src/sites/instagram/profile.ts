// Reads the profile page of a person.

import type { Page } from 'puppeteer-core';
import { instagramHandle } from '../../shared/shared.ts';
import type { Dom } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled } from '../settled.ts';
import { personAt, profileUrl } from './addresses.ts';
import { compactNumber } from './counts.ts';
import { type GridPost, readGrid } from './grid.ts';
import { isLoginPage, open, undefinedIfUnreadable } from './navigation.ts';

export interface InstagramProfile {
  /** The name in the heading of the page. */
  name: string;
  bio: string;
  avatarUrl: string;
  followers: number | null;
  following: number | null;
  posts: number | null;
  isPrivate: boolean;
  /** The account no longer exists. */
  isGone: boolean;
  /** The latest posts, after the pinned ones. */
  grid: GridPost[];
}

const GRID_MS = 8000;

/** The profile; undefined when it cannot be read, `login` when the site asks for a login. */
export function readProfile(page: Page, handle: string): Promise<InstagramProfile | 'login' | undefined> {
  return undefinedIfUnreadable(async () => {
    await open(page, profileUrl(handle), 2500);
    if (isLoginPage(page)) return 'login';
    const read = async (): Promise<InstagramProfile> => {
      const profile = describe(await readSettled(page, readFacts));
      // People may write the same words in their bio, but then the page shows followers.
      const isGone = profile.isGone && profile.followers === null;
      return { ...profile, isGone, grid: await readSettled(page, readGrid) };
    };
    // The profile appears late, and the grid even later. Without the grid, it would seem that there are no
    // new posts.
    const drawn = async () => {
      const profile = await read();
      const { isGone, isPrivate, name, posts, grid } = profile;
      const hasNone = name !== '' && posts === 0;
      return (isGone || isPrivate || hasNone || grid.length > 0) && profile;
    };
    const profile = (await waitFor(drawn, { ms: GRID_MS })) ?? (await read());
    // The user may have clicked on another profile in the meantime.
    return personAt(page.url()) === instagramHandle(handle) ? profile : undefined;
  });
}

interface ProfileFacts {
  name: string;
  description: string;
  avatarUrl: string;
  isPrivate: boolean;
  isGone: boolean;
}

const COUNT = String.raw`([\d.,]+\s?[KMB]?)`;
const COUNTS = new RegExp(`${COUNT} Followers?, ${COUNT} Following, ${COUNT} Posts?`, 'i');

export function describe({ description, ...facts }: ProfileFacts): Omit<InstagramProfile, 'grid'> {
  const [, followers, following, posts] = COUNTS.exec(description) ?? [];
  const bio = description
    .replace(/^.*?\bPosts?\s+-\s+/is, '')
    .replace(/^See Instagram photos and videos from\s*/i, '');
  return {
    ...facts,
    bio: bio.trim().slice(0, 500),
    followers: compactNumber(followers),
    following: compactNumber(following),
    posts: compactNumber(posts),
  };
}

function readFacts(dom: Dom): ProfileFacts {
  const content = (selector: string) => dom.find(selector)?.getAttribute('content') ?? '';
  const text = dom.textOf(document.body).slice(0, 5000);
  const headings = dom.findAll('main h1, main h2').map(dom.textOf);
  return {
    name: headings.find(Boolean) ?? '',
    description: content('meta[property="og:description"]') || content('meta[name="description"]'),
    avatarUrl: content('meta[property="og:image"]'),
    isPrivate: dom.says(text, 'instagram.private') === 'yes',
    isGone: dom.says(text, 'instagram.gone') === 'yes',
  };
}

// Whether the logged-in account and another person follow each other, as shown on the person's profile. If
// the page does not clearly show this person, the result is always the cautious one.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Ms, normHandle, WEEK } from '../../shared/shared.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { postUrl, STATUS_PATH } from './addresses.ts';
import { postElement, postText, readCards } from './cards.ts';

/**
 * Limits both the posts taken from a profile and the posts that `eligiblePosts` lets through.
 */
const MAX_POSTS = 12;
const COLUMN = '[data-testid="primaryColumn"]';

/**
 * What one look at the profile finds. `available` comes only from a look without a click,
 * `clicked` only from one that pressed the button.
 */
export type FollowState =
  'wrong_profile' | 'following' | 'requested' | 'available' | 'clicked' | 'unavailable';
export type FollowOutcome = 'followed' | 'requested' | 'unconfirmed' | Exclude<FollowState, 'available'>;

export interface RecentPost {
  id: string;
  author: string;
  text: string;
  url: string;
  createdAt: string;
  /** A post by this person that is neither a repost nor a reply. */
  original: true;
}

/** The person's own latest posts on the open profile. */
export async function readRecentProfilePosts(page: Page, handle: string): Promise<RecentPost[]> {
  const cards = await readPage(page, readCards, `${COLUMN} ${postElement}`, postText, STATUS_PATH);
  const posts = new Map<string, RecentPost>();
  for (const { path, datetime: createdAt, text, answered, reason } of cards) {
    // "/Ann/status/123/photo/1" gives the author "Ann" and the id "123". A missing or different
    // path gives two empty strings.
    const [, author = '', id = ''] = /^\/(\w+)\/status\/(\d+)/.exec(path ?? '') ?? [];
    const isOriginal = normHandle(author) === normHandle(handle) && answered.length === 0 && !reason;
    // Posts without text, such as a lone picture, are left out. If an id appears twice, the first
    // card stays.
    if (!isOriginal || !text || !createdAt || posts.has(id)) continue;
    posts.set(id, { id, author, text, createdAt, original: true, url: postUrl(author, id) });
  }
  // The map keeps the order of the page, and the limit comes after the filter, so skipped cards
  // take no places.
  return [...posts.values()].slice(0, MAX_POSTS);
}

/** The posts that are recent enough to be answered, newest first. */
export function eligiblePosts<Post extends Pick<RecentPost, 'text' | 'createdAt'>>(
  posts: Post[],
  now: Ms = Date.now(),
): Post[] {
  // A date that cannot be parsed gives NaN, which fails both comparisons below, so that post is
  // dropped. A date in the future gives a negative age and is dropped too.
  const age = ({ createdAt }: Post) => now - Date.parse(createdAt);
  return posts
    .filter((post) => post.text.trim() !== '' && age(post) >= 0 && age(post) <= WEEK)
    .sort((one, other) => age(one) - age(other))
    .slice(0, MAX_POSTS);
}

export const profileFollowsViewer = (page: Page, handle: string): Promise<boolean> =>
  readPage(page, followsViewer, normHandle(handle));

/**
 * The look and the click share one function, so the profile and the button are checked in the same
 * run that clicks.
 */
export const profileFollowAction = (page: Page, handle: string, click = false): Promise<FollowState> =>
  actOnPage(page, followAction, normHandle(handle), click);

/** Clicks at most once, since a click may have worked even if that was not confirmed. Never throws. */
export async function followBeforeDm(
  page: Page,
  handle: string,
  isAllowed: () => boolean = () => true,
): Promise<FollowOutcome> {
  const person = normHandle(handle);
  if (!/^\w{1,15}$/.test(person)) return 'unavailable';
  try {
    // The buttons of the profile appear late.
    await waitFor(async () => (await profileFollowAction(page, person)) !== 'unavailable', {
      ms: 4000,
      everyMs: 500,
    });
    // Asked after the wait, which can take 4 seconds, so that the answer is fresh when the click
    // comes.
    if (!isAllowed()) return 'unavailable';
    const state = await profileFollowAction(page, person, true);
    if (state !== 'clicked') return state === 'available' ? 'unconfirmed' : state;
    // Eight looks, 250 ms apart, give the site about two seconds. They only read, so the button is
    // not pressed again.
    for (let looks = 0; looks < 8; looks++) {
      await pause(250);
      const now = await profileFollowAction(page, person);
      if (now === 'following') return 'followed';
      if (now === 'requested') return 'requested';
      // Another profile is open now, so further looks would say nothing about this person.
      if (now === 'wrong_profile') break;
    }
  } catch {} // the page was closed or replaced, possibly after the click
  return 'unconfirmed';
}

function followsViewer(dom: Dom, handle: string): boolean {
  const column = dom.find('[data-testid="primaryColumn"]');
  // "/Ann/" becomes "ann" and matches, but "/ann/followers" becomes "annfollowers" and does not.
  if (!column || location.pathname.replaceAll('/', '').toLowerCase() !== handle) return false;
  // The label must be visible, and outside posts and lists of people, where the same words can be
  // about somebody else or be written by a user.
  return dom
    .findAll('[data-testid="userFollowIndicator"], span', column)
    .some(
      (label) =>
        (label.dataset.testid === 'userFollowIndicator' ||
          dom.says(dom.textOf(label), 'x.follows-you') === 'yes') &&
        label.getClientRects().length > 0 &&
        !label.closest('article[data-testid="tweet"], [data-testid="UserCell"]'),
    );
}

const followAction: Action<[handle: string, click: boolean], FollowState> = {
  run(dom, handle, click) {
    const isSite = /^(www\.)?(x|twitter)\.com$/.test(location.hostname);
    const path = location.pathname.replace(/^\/+|\/+$/g, '').toLowerCase();
    const column = dom.find('[data-testid="primaryColumn"]');
    if (!isSite || path !== handle) return 'wrong_profile';
    for (const button of column ? dom.findAll('button, [role="button"]', column) : []) {
      // Suggested people and authors of posts have follow buttons of their own.
      if (button.closest('[data-testid="UserCell"], [data-testid="tweet"], aside')) continue;
      const label = (button.getAttribute('aria-label') ?? '').trim().toLowerCase();
      const id = button.dataset.testid ?? '';
      const people = label.match(/@\w+/g) ?? [];
      if (people.length !== 1 || people[0] !== `@${handle}` || button.getClientRects().length === 0) continue;
      // An existing follow or request is reported before the click is reached, so a click cannot
      // undo it.
      if (id.endsWith('-unfollow') || dom.says(label, 'x.following') === 'yes') return 'following';
      if (id.endsWith('-cancel') || dom.says(button, 'x.requested') === 'yes') return 'requested';
      if (!id.endsWith('-follow')) continue;
      if (button.matches(':disabled, [aria-disabled="true"]')) return 'unavailable';
      if (click) button.click();
      return click ? 'clicked' : 'available';
    }
    // Also the result while the column or its buttons are still missing, which is why
    // `followBeforeDm` keeps looking on this state.
    return 'unavailable';
  },
};

// Whether a text is already on the user's profile, when it is unclear if an earlier attempt worked; and
// whether the user has answered a post themselves.

import type { Page } from 'puppeteer-core';
import { type Iso, type Ms, normHandle } from '../../shared/shared.ts';
import { SendError } from '../outgoing.ts';
import { findInOwnList, isAtBottom, type OwnList, type Sighting } from '../own-list.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { hasAllData } from '../requests.ts';
import { isSameText, wordsOf } from '../same-text.ts';
import {
  type OwnPostSite,
  type PostAddress,
  postIdFromUrl,
  profileAddress,
  repliesAddress,
} from './addresses.ts';
import { openPage, readNow, scanConversation } from './reading.ts';
import type { PostRow } from './rows.ts';

export interface Sought {
  platform: OwnPostSite;
  /** The author of the text. */
  handle: string;
  text: string;
  since: Ms;
}

export interface FoundPost {
  postUrl: string;
  postedAt: Iso;
}

export async function findOwnPost(page: Page, sought: Sought): Promise<Sighting<FoundPost>> {
  const list = ownRows(page, sought, profileAddress);
  const isIt = ({ row }: OwnRow) => !row.replyingTo?.length && isSameText(sought.text, row.text);
  return wordsOf(sought.text) ? placeOf(await findInOwnList(page, list, isIt, sought.since)) : 'cannot-tell';
}

/** Looks for the user's reply to a post. */
export async function findOwnReply(
  page: Page,
  postUrl: string,
  sought: Sought,
): Promise<Sighting<FoundPost>> {
  const list = ownRows(page, sought, repliesAddress);
  const post = postIdFromUrl(sought.platform, postUrl);
  const isIt = (own: OwnRow) => (!own.above || isReplyTo(own, post)) && isSameText(sought.text, own.row.text);
  return wordsOf(sought.text) ? placeOf(await findInOwnList(page, list, isIt, sought.since)) : 'cannot-tell';
}

/**
 * Throws when the user has already answered the post. The post's page must be open, and is open again
 * afterwards. If there are very many answers, the user's profile is searched. With `mustBeSure`, it also
 * throws when the result is unclear.
 */
export async function assertNoReply(
  page: Page,
  { platform, postUrl, handle }: { platform: OwnPostSite; postUrl: string; handle: string },
  { mustBeSure = false } = {},
): Promise<void> {
  const { isAnswered, isWhole, postedAt } = await scanConversation(page, { platform, postUrl, handle });
  if (isAnswered) throw new SendError('You have answered there already.', 'already-answered');
  if (isWhole || !handle) return;
  const post = postIdFromUrl(platform, postUrl);
  const list = ownRows(page, { platform, handle }, repliesAddress);
  const seen = await findInOwnList(page, list, (own) => isReplyTo(own, post), postedAt);
  if (typeof seen === 'object') throw new SendError('You have answered there already.', 'already-answered');
  if (seen === 'cannot-tell' && mustBeSure) {
    throw new SendError('The site does not show whether you have answered there already.', 'unverified');
  }
  await openPage(page, platform, postUrl);
}

interface OwnRow {
  at: Ms;
  row: PostRow;
  /** The row above. For a reply, this is the post that it answers; for a post, it is unrelated. */
  above?: PostRow;
}

function ownRows(
  page: Page,
  { platform, handle }: Pick<Sought, 'platform' | 'handle'>,
  addressOf: typeof profileAddress,
): OwnList<OwnRow> {
  const own = normHandle(handle);
  if (!own) throw new Error('Nobody knows whose texts are looked for.');
  return {
    open: () => openPage(page, platform, addressOf(platform, own)),
    async read() {
      const { rows, rateLimited } = await readNow(page, platform);
      if (rateLimited) throw new Error('The site does not show the profile now.');
      return rows.flatMap((row, place) => {
        const isOwn = postIdFromUrl(platform, row.url)?.handle === own && !row.promoted;
        return isOwn ? [{ at: Date.parse(row.datetime ?? ''), row, above: rows[place - 1] }] : [];
      });
    },
    async isAtEnd() {
      const { unavailable, rateLimited } = await readNow(page, platform);
      const { pathname } = new URL(repliesAddress(platform, own));
      const mayBeEnd = !unavailable && !rateLimited && hasAllData(page) && (await readPage(page, isAtBottom));
      return mayBeEnd && readPage(page, isWholeProfile, pathname);
    },
  };
}

/** `tab` is a link that only the profiles of existing accounts have. An empty page proves nothing. */
function isWholeProfile(dom: Dom, tab: string): boolean {
  const links = dom.findAll('main a[href]') as HTMLAnchorElement[];
  const isProfile = links.some(({ pathname }) => pathname.toLowerCase() === tab);
  const isLoading = dom.findAll('main [role="progressbar"], main [aria-busy="true"]').some(dom.isVisible);
  return isProfile && !isLoading;
}

function isReplyTo({ row, above }: OwnRow, post: PostAddress | null): boolean {
  if (!post) return false;
  if (above?.url?.includes(post.id)) return true;
  // When the answered post is not shown above the reply, the reply names its author.
  const isNamed = row.replyingTo?.some((name) => normHandle(name) === post.handle) === true;
  return isNamed && normHandle(above?.author) !== post.handle;
}

function placeOf(seen: Sighting<OwnRow>): Sighting<FoundPost> {
  if (typeof seen === 'string') return seen;
  const { url, datetime } = seen.row;
  return { postUrl: url ?? '', postedAt: datetime ?? '' };
}

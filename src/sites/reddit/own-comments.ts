// The user's latest comments, read from their profile. Below a busy post, they cannot be found reliably.

import type { Page } from 'puppeteer-core';
import type { Ms } from '../../shared/shared.ts';
import type { Answer } from '../labels.ts';
import { findInOwnList, isAtBottom, type OwnList, type Sighting } from '../own-list.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { hasAllData } from '../requests.ts';
import { holdsText } from '../same-text.ts';
import { isSamePost, userName } from './addresses.ts';
import { profileUrl } from './chat.ts';
import { readStamp } from './comments.ts';
import { visit } from './navigation.ts';
import { COMMENTS, readNotices } from './profile.ts';

const DRAWN_MS = 8_000;
/** The text on the profile of a user without comments. */
const NONE = /\bhas(n['’]t| not) commented\b/i;

export interface ProfileComment {
  /** The address of the post, or of the comment below it. */
  url: string;
  /** The comment, together with other texts that the page shows with it. */
  text: string;
  /** The time of the comment; NaN when the page does not show it. */
  at: number;
}

/**
 * The newest comments first. Empty when the user has not written any, or when the profile does not load in
 * time.
 */
export async function readOwnComments(page: Page, ownUsername: string): Promise<ProfileComment[]> {
  const { open, read } = commentsOf(page, ownUsername);
  await open();
  const look = async () => {
    const comments = await read();
    return (comments.length > 0 || (await saysNone(page))) && comments;
  };
  return (await waitFor(look, { ms: DRAWN_MS })) ?? [];
}

const saysNone = async (page: Page) => NONE.test(await readNotices(page));

function commentsOf(page: Page, ownUsername: string): OwnList<ProfileComment> {
  if (!userName(ownUsername)) throw new Error('Whose comments are the own ones?');
  return {
    open: () => visit(page, `${profileUrl(ownUsername)}comments/`),
    async read() {
      const comments = await readPage(page, readComments, COMMENTS);
      return comments.map(({ time, ...comment }) => ({ ...comment, at: readStamp(time) }));
    },
  };
}

/** Looks for the user's comment below this post. */
export async function findRecentReply(
  page: Page,
  postUrl: string,
  ownUsername: string,
  text: string,
  since: Ms,
): Promise<Sighting<ProfileComment>> {
  const isIt = (comment: ProfileComment) => isSamePost(comment.url, postUrl) && holdsText(text, comment.text);
  return findInOwnList(page, commentsOf(page, ownUsername), isIt, since);
}

/** Whether the user has commented anywhere below the open post. Leaves the page for the user's profile. */
export async function hasCommented(page: Page, postUrl: string, ownUsername: string): Promise<Answer> {
  const created = await readPage(page, (dom) => dom.find('shreddit-post')?.getAttribute('created-timestamp'));
  const list = commentsOf(page, ownUsername);
  const isThere = ({ url }: ProfileComment) => isSamePost(url, postUrl);
  const isAtEnd = async () =>
    hasAllData(page) &&
    (await readPage(page, isAtBottom)) &&
    // A page without comments may also be blocked.
    ((await list.read()).length > 0 || (await saysNone(page)));
  const seen = await findInOwnList(page, { ...list, isAtEnd }, isThere, readStamp(created ?? ''));
  if (typeof seen === 'object') return 'yes';
  return seen === 'not-there' ? 'no' : 'unknown';
}

function readComments(dom: Dom, selector: string) {
  return dom.findAll(selector).map((comment) => {
    const link = dom.find('a[href*="/comments/"]', comment) as HTMLAnchorElement | null;
    const time = dom.find('faceplate-timeago[ts], time[datetime]', comment);
    return {
      url: link?.href ?? '',
      text: dom.textOf(comment),
      time: time?.getAttribute('ts') ?? time?.getAttribute('datetime') ?? '',
    };
  });
}

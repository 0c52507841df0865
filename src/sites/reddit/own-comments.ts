// What the user commented lately, by their own profile: below a busy post nobody finds that for certain.

import type { Page } from 'puppeteer-core';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { isSamePost, userName } from './addresses.ts';
import { profileUrl } from './chat.ts';
import { plainWording, timeOf } from './comments.ts';
import { visit } from './navigation.ts';
import { COMMENTS, readNotices } from './profile.ts';

const DRAWN_MS = 8_000;
/** What the profile of somebody new says. */
const NONE = /\bhas(n['’]t| not) commented\b/i;
/** It takes a moment until a new comment is on the profile. */
const LISTED_MS = 10_000;
/** Long comments are shown in part. */
const OPENING = 40;

export interface ProfileComment {
  /** Leads to the post, or to the comment below it. */
  url: string;
  /** With what the page says about it. */
  text: string;
  /** NaN where the page does not tell. */
  at: number;
}

/** The newest first; none of somebody who has not written any, or whose profile is not drawn in time. */
export async function readOwnComments(page: Page, ownUsername: string): Promise<ProfileComment[]> {
  if (!userName(ownUsername)) throw new Error('Whose comments are the own ones?');
  await visit(page, `${profileUrl(ownUsername)}comments/`);
  const read = async () => {
    const comments = await readPage(page, readComments, COMMENTS);
    return (comments.length > 0 || NONE.test(await readNotices(page))) && comments;
  };
  const comments = (await waitFor(read, { ms: DRAWN_MS })) ?? [];
  return comments.map(({ time, ...comment }) => ({ ...comment, at: timeOf(time) }));
}

/**
 * The user's comment below this post that begins with these words, if it was written since then. Throws when that cannot
 * be told.
 */
export function findRecentReply(
  page: Page,
  postUrl: string,
  ownUsername: string,
  text: string,
  since: number,
): Promise<ProfileComment | undefined> {
  const opening = plainWording(text).slice(0, OPENING);
  const isIt = (comment: ProfileComment) =>
    isSamePost(comment.url, postUrl) && !(comment.at < since) && plainWording(comment.text).includes(opening);
  const look = async () => {
    const comments = await readOwnComments(page, ownUsername);
    if (comments.length === 0) throw new Error('The profile shows no comments.');
    return comments.find(isIt);
  };
  return waitFor(look, { ms: LISTED_MS, everyMs: 4_000 });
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

// Whether others can see a post. Reddit shows this to the author on the page of the post.

import type { Page } from 'puppeteer-core';
import type { PublishedRedditPost } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';

export interface ModerationVerdict {
  status: NonNullable<PublishedRedditPost['moderationStatus']>;
  /** A code for the reason; empty for a post that others can see. */
  reason: string;
  /** The notice as the page shows it. */
  message: string;
}

type Sign = [pattern: RegExp, status: 'removed' | 'pending_review', reason: string];

/** Signs of a removed post. The first one that is found is used. */
const SIGNS: Sign[] = [
  [
    /relevant url required|requires? every post to include a relevant (url|link)|post was removed because[^.]{0,160}?(url|link) (is )?required/i,
    'removed',
    'relevant_url_required',
  ],
  [/sorry, this post has been removed by the moderators of r\/\w+/i, 'removed', 'moderator_removed'],
  [/this post was removed by reddit's filters/i, 'removed', 'reddit_filters'],
  [/this post (has been|was) removed by reddit/i, 'removed', 'reddit_removed'],
  [/post (is|has been) (awaiting|pending) moderator approval/i, 'pending_review', 'moderator_review'],
];

export function classifyModerationText(text: string): ModerationVerdict {
  const notice = text.replace(/\s+/g, ' ').trim();
  for (const [pattern, status, reason] of SIGNS) {
    const message = pattern.exec(notice)?.[0];
    if (message) return { status, reason, message };
  }
  return { status: 'active', reason: '', message: '' };
}

/**
 * What the site and its moderators say about the post on the page. Posts, comments and rules that contain the
 * same words do not count. If the page cannot be read, the result is empty.
 */
export async function readModeration(page: Page): Promise<ModerationVerdict> {
  return classifyModerationText(await readPage(page, readNotices).catch(() => ''));
}

function readNotices(dom: Dom): string {
  const byPeople =
    'shreddit-comment, [slot="text-body"], [slot="title"], h1, article, header, nav, aside, [id*="sidebar"], [contenteditable], textarea';
  const robot = dom.findAll('shreddit-comment').filter((comment) => {
    const isAnswerToPost = !Number.parseInt(comment.getAttribute('depth') ?? '', 10);
    return isAnswerToPost && /^automoderator$/i.test(comment.getAttribute('author') ?? '');
  });
  const said = robot.map((comment) => dom.textOf(comment.querySelector(':scope > [slot="comment"]')));
  return [dom.allText(document.body, byPeople), ...said].join(' \n ');
}

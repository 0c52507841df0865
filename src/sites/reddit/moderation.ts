// Whether others can see a post. Reddit tells its author on the page of the post, in the user's language, and in
// the data behind the page.

import type { Page } from 'puppeteer-core';
import type { PublishedRedditPost } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { readData } from './navigation.ts';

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

type Verdict = Omit<ModerationVerdict, 'status'> & { status: 'removed' | 'pending_review' };

/** Who took a post down, by the names in the site's data. */
const REMOVED_BY: Record<string, Verdict> = {
  moderator: {
    status: 'removed',
    reason: 'moderator_removed',
    message: 'this post was removed by the moderators',
  },
  automod_filtered: {
    status: 'pending_review',
    reason: 'moderator_review',
    message: 'this post is awaiting moderator approval',
  },
  reddit: {
    status: 'removed',
    reason: 'reddit_filters',
    message: "this post was removed by Reddit's filters",
  },
};
const BY_THE_SITE: Verdict = {
  status: 'removed',
  reason: 'reddit_removed',
  message: 'this post was removed by Reddit',
};
/** The user has deleted the post. */
const BY_THE_USER = ['deleted', 'author'];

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
  const told = classifyModerationText(await readPage(page, readNotices).catch(() => ''));
  if (told.status !== 'active') return told;
  const by = removedBy(await readData(page, new URL(page.url()).pathname));
  return by && !BY_THE_USER.includes(by) ? (REMOVED_BY[by] ?? BY_THE_SITE) : told;
}

function removedBy(data: unknown): string | undefined {
  type Listing = { data?: { children?: { data?: { removed_by_category?: unknown } }[] } };
  const [listing] = Array.isArray(data) ? (data as Listing[]) : [];
  const by = listing?.data?.children?.[0]?.data?.removed_by_category;
  return typeof by === 'string' ? by : undefined;
}

function readNotices(dom: Dom): string {
  const byPeople =
    'shreddit-comment, [slot="text-body"], [slot="title"], h1, article, header, nav, aside, [id*="sidebar"], [contenteditable], textarea';
  const robot = dom.findAll('shreddit-comment').filter((comment) => {
    const isAnswerToPost = !Number.parseInt(comment.getAttribute('depth') ?? '', 10);
    return isAnswerToPost && comment.getAttribute('author')?.toLowerCase() === 'automoderator';
  });
  const said = robot.map((comment) => dom.textOf(comment.querySelector(':scope > [slot="comment"]')));
  return [dom.allText(document.body, byPeople), ...said].join(' \n ');
}

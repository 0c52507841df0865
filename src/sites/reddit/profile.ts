// What a profile shows about a person: who they are, what they wrote recently, and where to write to them.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { textWeight } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { waitForElement } from '../settled.ts';
import { cakeDayIn, readStanding } from './account.ts';
import { isBlockText, SoftLimitError } from './blocks.ts';
import { type ChatAddress, chatUrlOf, profileUrl } from './chat.ts';
import { LOAD_MS, navigate } from './navigation.ts';

const DRAWN = 'follow-button, shreddit-async-loader, [data-testid="profile-details-content-wrapper"]';
const BIO = '[data-testid="profile-description"], [id*="description"]';
export const COMMENTS = 'shreddit-profile-comment, [data-testid="comment"]';
const MAX_ACTIVITY = 5;
const BUTTONS_MS = 4000;
const SHORTEST_COMMENT = 30;

const GONE =
  /account has been suspended|has deleted their account|nobody on Reddit goes by that name|this account may have been banned/i;
const TOO_MUCH = /doing that too much|try again later/i;
/** The site's own hosts, to which every page links. */
const OF_THE_SITE = /(^|\.)(reddit(inc|help|static|media)?\.com|redd\.it)$/;

export interface RedditProfile extends ChatAddress {
  /** The site's own id of the account; empty when nobody can write to it. */
  t2_id: string;
  chatUrl: string;
  commentKarma: number | null;
  /** The day when the account was created, as the page writes it. */
  cakeDay: string | null;
  bio: string;
  website: string;
  recentActivity: { kind: 'post' | 'comment'; text: string; subreddit: string; at: string }[];
  /** Empty when the page shows no time. */
  lastActiveAt: string;
}

/**
 * `gone`: the account no longer exists. `slow-down`: the site wants the account to read less. `empty`: the
 * page shows nothing, which says little about the person. Throws when the page does not load, and a
 * `SoftLimitError` for a block page.
 */
export async function readProfile(
  page: Page,
  name: string,
): Promise<RedditProfile | 'gone' | 'slow-down' | 'empty'> {
  await navigate(page, profileUrl(name), { timeout: LOAD_MS });
  await pause(2000 + Math.random() * 3000);
  const early = await readNotices(page);
  if (isBlockText(early)) throw new SoftLimitError('reading a profile');
  if (GONE.test(early)) return 'gone';
  await waitForElement(page, DRAWN);
  await pause(800);

  const look = () => readPage(page, read, { bio: BIO, comments: COMMENTS });
  // The button with the id of the account may appear last.
  await waitFor(async () => (await look()).t2_id, { ms: BUTTONS_MS, everyMs: 500 });
  const { links, ...shown } = await look();
  const notices = await readNotices(page);
  if (TOO_MUCH.test(notices.slice(0, 800))) return 'slow-down';
  if (!shown.t2_id && !shown.hasPosts && !/karma/i.test(notices)) return 'empty';
  const { t2_id, chatLink, bio, posts, comments, times } = shown;
  const karma = /(-?\d[\d,]*)\s*Karma/.exec(notices)?.[1].replaceAll(',', '');
  return {
    t2_id,
    chatUrl: chatUrlOf({ chatUrl: chatLink, t2_id }) ?? '',
    commentKarma: readStanding(notices).commentKarma ?? (karma ? Number.parseInt(karma, 10) : null),
    cakeDay: cakeDayIn(notices) ?? null,
    bio: bio.slice(0, 300),
    website: links.find((link) => !OF_THE_SITE.test(URL.parse(link)?.hostname ?? '')) ?? '',
    recentActivity: [
      ...posts.slice(0, MAX_ACTIVITY).map((post) => ({ kind: 'post' as const, ...post })),
      ...comments
        .filter(({ text }) => textWeight(text) >= SHORTEST_COMMENT)
        .map((comment) => ({ kind: 'comment' as const, subreddit: '', ...comment })),
    ]
      .slice(0, MAX_ACTIVITY)
      .map((item) => ({ ...item, text: item.text.slice(0, 200) })),
    lastActiveAt: times.toSorted().at(-1) ?? '',
  };
}

/** Whether the site shows that the account no longer exists. Undefined when the page does not load. */
export async function isGone(page: Page, name: string): Promise<boolean> {
  await navigate(page, profileUrl(name), { timeout: LOAD_MS });
  await waitForElement(page, DRAWN);
  return GONE.test(await readNotices(page));
}

/** Only the site's own notices. People also write about suspended accounts, or choose such a name. */
export function readNotices(page: Page): Promise<string> {
  return readPage(
    page,
    (dom, theirs) => {
      const name = dom.find('follow-button[redditor-id]') ? ', h1' : '';
      return dom.allText(document.body, `shreddit-post, ${theirs}${name}`);
    },
    `${BIO}, ${COMMENTS}`,
  );
}

function read(dom: Dom, selectors: { bio: string; comments: string }) {
  const link =
    dom.find('[data-testid="private-chat-button"]') ?? dom.find('a[href*="chat.reddit.com/user/"]');
  const chatLink = (link as HTMLAnchorElement | null)?.href ?? '';
  const id = dom.find('follow-button')?.getAttribute('redditor-id');
  const posts = dom.findAll('shreddit-post');
  const comments = dom.findAll(selectors.comments);
  const stampOf = (element: Element) => dom.find('faceplate-timeago[ts]', element)?.getAttribute('ts') ?? '';
  // Links inside posts and comments lead to other people's sites.
  const isInText = (element: Element) => dom.enclosing(`shreddit-post, ${selectors.comments}`, element);
  const outside = dom.findAll('a[href^="http"]').filter((anchor) => !isInText(anchor));
  return {
    t2_id: id || (/user\/(t2_[a-z\d]+)/i.exec(chatLink)?.[1] ?? ''),
    chatLink,
    hasPosts: posts.length > 0,
    bio: dom.textOf(dom.find(selectors.bio)),
    posts: posts.flatMap((post) => {
      const text =
        post.getAttribute('post-title') || dom.textOf(dom.find('a[slot="title"], [slot="title"]', post));
      const subreddit = (post.getAttribute('subreddit-prefixed-name') ?? '').replace(/^r\//, '');
      return text ? [{ text, subreddit, at: post.getAttribute('created-timestamp') ?? '' }] : [];
    }),
    comments: comments.map((comment) => ({ text: dom.textOf(comment), at: stampOf(comment) })),
    times: [
      ...dom.findAll('faceplate-timeago[ts]').map((time) => time.getAttribute('ts') ?? ''),
      ...posts.map((post) => post.getAttribute('created-timestamp') ?? ''),
    ],
    links: outside.map((anchor) => (anchor as HTMLAnchorElement).href),
  };
}
